#include "core/text_op.h"

#include "core/tests/random_edits.h"

#include <gmock/gmock.h>

namespace velmo {

namespace {

/// Reads an edit from its wire format, and writes it.
TextOp op(std::string_view json) {
    auto op = TextOp::from_json(json::parse(json).value());
    EXPECT_TRUE(op) << json;
    return op.value_or(TextOp());
}
std::string text_of(const TextOp& op) { return json::write(op.to_json().value()); }

} // namespace

TEST(TextOp, NormalizesWhatItReads) {
    const std::tuple<std::string_view, std::string_view, std::uint64_t, std::uint64_t> cases[] = {
        {"[]", "[]", 0, 0},
        {R"([3,-2,"x"])", R"([3,"x",-2])", 5, 4},
        {R"([1,1,"a","b",-1,"c",-1])", R"([2,"abc",-2])", 4, 5},
        {R"(["",2])", "[2]", 2, 2},
        {R"(["😀"])", R"(["😀"])", 0, 2},
        {"[2.7,-2.7]", "[2,-2]", 4, 2},
        {"[1e99]", "[9223372036854775807]", INT64_MAX, INT64_MAX},
    };
    for (auto [json, written, base, target] : cases) {
        EXPECT_EQ(text_of(op(json)), written);
        EXPECT_EQ(op(json).base_len(), base) << json;
        EXPECT_EQ(op(json).target_len(), target) << json;
    }
}

TEST(TextOp, RefusesMalformedEdits) {
    for (auto json : {"{}", "3", "\"x\"", "[0]", "[-0]", "[0.5]", "[true]", "[null]", "[[]]", "[1,{}]",
                      "[-1e99]", "[9223372036854775807,1]", R"([9223372036854775807,"a",5])",
                      "[9223372036854775807,-9223372036854775807,-9223372036854775807,-2]"})
        EXPECT_FALSE(TextOp::from_json(json::parse(json).value())) << json;
}

TEST(TextOp, CannotBeWrittenWithHalfACharacter) {
    TextOp half;
    half.insert(u"a\xD83D");
    EXPECT_FALSE(half.to_json());
}

TEST(TextOp, DiffFindsOneRegionOfWholeCharacters) {
    const std::tuple<std::u16string_view, std::u16string_view, std::string_view> cases[] = {
        {u"", u"", "[]"},
        {u"abc", u"abc", "[3]"},
        {u"", u"ab", R"(["ab"])"},
        {u"ab", u"", "[-2]"},
        {u"abc", u"abXc", R"([2,"X",1])"},
        {u"abc", u"ac", "[1,-1,1]"},
        {u"abc", u"aXc", R"([1,"X",-1,1])"},
        {u"aaa", u"aa", "[2,-1]"},
        {u"a😀b", u"a😁b", R"([1,"😁",-2,1])"}, // these two share their first surrogate,
        {u"a\U0001F600b", u"a\U0001FA00b", "[1,\"\U0001FA00\",-2,1]"}, // and these their second
        {u"😀", u"😀😀", R"([2,"😀"])"},
    };
    for (auto [before, after, edit] : cases) {
        EXPECT_EQ(text_of(textop::diff(before, after)), edit);
        EXPECT_EQ(textop::diff(before, after).apply(before), after);
        EXPECT_EQ(textop::diff(before, after).is_noop(), before == after);
    }
}

TEST(TextOp, AppliesOnlyToTextsOfItsLength) {
    EXPECT_EQ(op(R"([1,"xy",-1,1])").apply(u"abc"), u"axyc");
    EXPECT_FALSE(op("[3]").apply(u"ab"));
    EXPECT_FALSE(op("[3]").apply(u"abcd"));
    EXPECT_FALSE(op("[3]").compose(op("[4]")));
    EXPECT_FALSE(op("[3]").transform(op("[4]")));
}

TEST(TextOp, ComposesTwoEditsIntoOne) {
    EXPECT_EQ(text_of(*op(R"(["ab"])").compose(op("[1,-1]"))), R"(["a"])");
    EXPECT_EQ(text_of(*op(R"([1,"a"])").compose(op(R"([2,"b"])"))), R"([1,"ab"])");
}

TEST(TextOp, TransformPutsOurInsertionBeforeTheirs) {
    auto moved = op(R"(["ours"])").transform(op(R"(["them"])"));
    ASSERT_TRUE(moved);
    EXPECT_EQ(text_of(moved->first), R"(["ours",4])");
    EXPECT_EQ(text_of(moved->second), R"([4,"them"])");
}

TEST(TextOp, MovesPositions) {
    const std::tuple<std::string_view, std::int64_t, std::int64_t> cases[] = {
        {R"([3,"xy"])", 3, 5},  {R"([3,"xy"])", 2, 2},
        {"[1,-4]", 3, 1},       {"[-2,3]", 3, 1},
        {"[-2,3]", 9, 7},       {R"(["x",3])", -5, 1},
        {"[-3]", INT64_MIN, 0}, {R"([1,"xy"])", INT64_MAX, INT64_MAX - 1},
    };
    for (auto [json, position, moved] : cases)
        EXPECT_EQ(op(json).transform_position(position), moved) << json << ' ' << position;
}

TEST(TextOp, ReplacesUnpairedSurrogates) {
    const std::pair<std::u16string, std::string_view> cases[] = {
        {u"\xD83D\xDE00", "😀"},
        {u"\xD83D", "\uFFFD"},
        {u"\xDE00"
         u"A",
         "\uFFFDA"},
        {u"\xD83D"
         u"A",
         "\uFFFDA"},
        {u"\xD83D\xD83D\xDE00", "\uFFFD😀"},
    };
    for (const auto& [units, text] : cases)
        EXPECT_EQ(textop::utf16_to_string(units), text);
    EXPECT_EQ(textop::string_to_utf16("a\xFFé😀"), u"a\uFFFDé😀");
}

TEST(TextOp, ManyRandomEditsAgree) {
    RandomEdits random(1);
    for (int round = 0; round < 20'000; ++round) {
        auto text = random.text();
        auto ours = random.edit(text.size()), theirs = random.edit(text.size());
        auto after_ours = ours.apply(text).value(), after_theirs = theirs.apply(text).value();

        auto next = random.edit(after_ours.size());
        ASSERT_EQ(ours.compose(next).value().apply(text), next.apply(after_ours));

        auto [ours_moved, theirs_moved] = ours.transform(theirs).value();
        ASSERT_EQ(theirs_moved.apply(after_ours).value(), ours_moved.apply(after_theirs).value());

        ASSERT_EQ(textop::diff(after_ours, after_theirs).apply(after_ours), after_theirs);
    }
}

} // namespace velmo
