#include "core/text.h"

#include <gtest/gtest.h>

namespace velmo::text {

namespace {

constexpr std::string_view family =
    "👨‍👩‍👧‍👦"; // four people and three joiners: 25 bytes, one cluster

std::string repeat(std::string_view text, std::size_t times) {
    std::string result;
    while (times-- > 0)
        result += text;
    return result;
}

} // namespace

TEST(Text, TrimsEveryUnicodeSpace) {
    struct Case {
        std::string_view text, trimmed;
    };
    for (const auto& [text, trimmed] : std::initializer_list<Case>{
             {"", ""},
             {" \t\r\n", ""},
             {"  a b  ", "a b"},
             {"\u00A0\u3000ä\u2029\u0085", "ä"},
             {"\u200Ba\uFEFF", "\u200Ba\uFEFF"}, // neither counts as white space
             {"\xA0 \xE3\x80", "\xA0 \xE3\x80"}, // halves of spaces aren't spaces
         })
        EXPECT_EQ(trim(text), trimmed) << text;
}

TEST(Text, KnowsWhatCantBeSeen) {
    for (const auto* blank : {"", " \t", "\u200F", "\u200B \u2060\uFEFF", "\u3164", "\u2800", "\u00AD\uFE0F"})
        EXPECT_TRUE(is_blank(blank)) << blank;
    for (const auto* seen : {"a", "\u200F.", "שרה", "👍", "\u0301", "\xFF"})
        EXPECT_FALSE(is_blank(seen)) << seen;
}

TEST(Text, FindsWords) {
    struct Case {
        std::string_view text;
        std::vector<std::string_view> words;
    };
    for (const auto& [text, words] : std::initializer_list<Case>{
             {"", {}},
             {"?! \"* - 👍🏽", {}},
             {"hello, wörld!", {"hello", "wörld"}},
             {"rock'n'roll x_1", {"rock", "n", "roll", "x"}},
             {"e\u0301cole हिन्दी", {"e\u0301cole", "हिन्दी"}}, // marks stay with their letters
             {"a\xFF"
              "b",
              {"a", "b"}},
         })
        EXPECT_EQ(text::words(text, 4), words) << text;
}

TEST(Text, ClipsBetweenClusters) {
    struct Case {
        std::string text;
        std::size_t count;
        std::string clipped;
    };
    for (const auto& [text, count, clipped] : std::initializer_list<Case>{
             {"", 1, ""},
             {"abc", 3, "abc"},
             {"abcd", 3, "abc"},
             {"a\r\nb", 2, "a\r\n"},
             {"ae\u0301b", 2, "ae\u0301"}, // the plain letter before a mark belongs to it
             {std::string(family) + "x", 1, std::string(family)},
             {"ab" + repeat(family, 3), 4, "ab" + repeat(family, 2)},
             {"🇩🇪🇫🇷🇮🇹", 2, "🇩🇪🇫🇷"},
             {"ab" + repeat("\u0301", 100), 4, "a"}, // no real letter needs 200 bytes
             {"ab" + repeat("\u0301", 100), 5, "ab" + repeat("\u0301", 100)},
             {"\xFF\xFF\xFF", 2, "\xFF\xFF"},
             {"a\xF0\x9F\x98", 2, "a\xF0\x9F\x98"}, // cut off inside an emoji
         }) {
        EXPECT_EQ(clip(text, count), clipped) << text;
        EXPECT_EQ(longer_than(text, count), clipped != text) << text;
    }
}

TEST(Text, LowersWithoutALanguage) {
    EXPECT_EQ(lower("Pizza 4 You"), "pizza 4 you");
    EXPECT_EQ(lower("ÄİSS"), "äi\u0307ss");
    EXPECT_EQ(lower("ΟΔΟΣ ΣΑΣ"), "οδος σας"); // a sigma looks different at the end of a word
}

TEST(Text, CleansAStatus) {
    using Pair = std::pair<std::optional<std::string>, std::optional<std::string>>;
    EXPECT_EQ(trim_clip("  ", "🇩🇪🇫🇷"), Pair(std::nullopt, "🇩🇪"));
    EXPECT_EQ(trim_clip(" away ", " "), Pair("away", std::nullopt));
    EXPECT_EQ(trim_clip(repeat("é", 129), std::nullopt), Pair(repeat("é", 128), std::nullopt));
}

TEST(Text, MakesATitleOneLine) {
    struct Case {
        std::string title, cleaned;
    };
    for (const auto& [title, cleaned] : std::initializer_list<Case>{
             {"Cats\r\nand dogs", "Cats and dogs"},
             {"\n\u2028\v", ""},
             {" a \n b ", "a   b"},
             {"a\u0085\fb\u2029", "a b"},
             {repeat("😀", 70), repeat("😀", 64)},
         })
        EXPECT_EQ(clean_title(title), cleaned) << title;
}

TEST(Text, TakesOnlySymbolsAsEmoji) {
    for (const auto& emoji : {std::string("😀"), std::string("❤️"), std::string(family), repeat("🇩🇪", 8)})
        EXPECT_EQ(emoji_only(emoji), emoji);
    EXPECT_EQ(emoji_only(" 😀\n"), "😀");
    for (const auto& other : {std::string(), std::string("  "), repeat("🇩🇪", 9), std::string("a"),
                              std::string("7"), std::string("7️⃣"), std::string("①"), std::string("²"),
                              std::string("ª"), std::string("😀\n😀"), std::string("😀語")})
        EXPECT_FALSE(emoji_only(other)) << other;
}

TEST(Text, ConvertsBetweenBytesAndUtf16Positions) {
    const std::string_view text = "a😀b"; // 1 + 4 + 1 bytes, 1 + 2 + 1 units
    struct Case {
        std::size_t from, to;
    };
    for (const auto& [units, bytes] :
         std::initializer_list<Case>{{0, 0}, {1, 1}, {2, 1}, {3, 5}, {4, 6}, {10, 6}})
        EXPECT_EQ(utf16_to_byte_offset(text, units), bytes) << units;
    for (const auto& [bytes, units] :
         std::initializer_list<Case>{{0, 0}, {1, 1}, {3, 1}, {5, 3}, {6, 4}, {99, 4}})
        EXPECT_EQ(byte_to_utf16_offset(text, bytes), units) << bytes;
}

TEST(Text, DetectsInvalidUtf8) {
    EXPECT_TRUE(is_valid_utf8("aé語😀"));
    for (const std::string_view text : {"\x80", "\xC0\x80", "\xED\xA0\x80", "\xF4\x90\x80\x80", "é\xC3"})
        EXPECT_FALSE(is_valid_utf8(text));
}

} // namespace velmo::text
