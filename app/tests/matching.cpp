#include "app/search/matching.h"

#include "core/fold.h"

#include <gmock/gmock.h>

namespace velmo::search {

using testing::ElementsAreArray;

TEST(Search, FoldsCaseAccentsAndVariants) {
    const std::pair<const char*, const char*> cases[] = {
        {"Café", "cafe"},
        {"Ǆ", "dz"},
        {"ﬁ", "fi"},
        {"Ⅻ", "xii"},
        {"Ａｂｃ", "abc"},
        {"①", "1"},
        {"x²", "x2"},
        {"İ", "i"},
        {"ß", "ß"},
        {"ΣΑΣ", "σασ"},
        {"σας IŞIK ışık", "σασ isik isik"},
        {"हिन्दी محمّد ที่", "हिनदी محمد ที"},
        {"\u0301", ""},
        {"\xff", "\uFFFD"},
        {"한", "\u1112\u1161\u11AB"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(text::fold(text), expected) << text;
}

TEST(Search, FindsWholeCharactersAndFallsBackToWords) {
    const struct {
        const char* text;
        const char* query;
        std::vector<Range> expected;
    } cases[] = {
        {"Café au lait", " CAFE ", {{0, 5}}},
        {"ﬁsh", "f", {{0, 3}}},
        {"ﬁsh", "i", {}}, // lies inside one character
        {"aaa", "aa", {{0, 2}}},
        {"e\u0301x", "e", {{0, 3}}},
        {"की", "क", {{0, 6}}},
        {"की", "का", {}},
        {"abc", " \t", {}},
        {"", "a", {}},
        {"Hello world", "hello there", {{0, 5}}},
        {"abcd", "ab cd", {{0, 2}, {2, 4}}},
        {"abcde", "abc bcd", {{0, 4}}},
    };
    for (const auto& [text, query, expected] : cases)
        EXPECT_THAT(match_ranges(text, query), ElementsAreArray(expected)) << text << ", " << query;
}

TEST(Search, RanksNamesByHowTheyBegin) {
    const struct {
        const char* query;
        const char* name;
        const char* second_name;
        std::optional<int> expected;
    } cases[] = {
        {"ann  lee", "Ann Lee", "", 0},    {"ann lee", "Lee, Ann", "", 1},
        {"ann lee", "Joann Aleen", "", 2}, {"ann lee", "Ann", "", std::nullopt},
        {"elan", "Élan", "", 0},           {" ", "Ann", "", 0},
        {"bo", "Ann", "Bob", 3},           {"nn", "Ann", "nn", 2},
        {"!", "Ann", "", std::nullopt},
    };
    for (const auto& [query, name, second_name, expected] : cases)
        EXPECT_EQ(Query(query).rank(name, second_name), expected) << query << ", " << name;
}

} // namespace velmo::search
