#include "messenger/notes/unnamed_text.h"

#include <gtest/gtest.h>

namespace velmo::notes {
namespace {

constexpr std::uint64_t copy_writer = LetterName::made_up | 7 << 20;

SharedText changed(SharedText text, std::u16string_view after, std::uint64_t writer) {
    LetterName next{writer, 1};
    EXPECT_TRUE(text.edit(textop::diff(text.units(), after), next));
    return text;
}
std::string text_of(const SharedText& text) { return textop::utf16_to_string(text.units()); }

} // namespace

TEST(UnnamedText, IsMergedAsIfItsLettersHadNames) {
    const struct {
        std::u16string_view before, mine, theirs;
        std::string both;
    } cases[] = {
        {u"milk\ntea\n", u"milk\nbread\ntea\n", u"tea\neggs\n", "bread\ntea\neggs\n"},
        {u"lock the door", u"lock the red door", u"please lock the door now", "please lock the red door now"},
        {u"milk\ntea\n", u"tea\n", u"milk\ntea\neggs\n", "tea\neggs\n"},       // deleted here, and not back
        {u"milk\ntea", u"milk\ntea\nbread", u"tea\nmilk", "milk\ntea\nbread"}, // only moved there
        {u"买茶\n", u"买红茶\n", u"买茶叶\n", "买红茶叶\n"},
    };
    for (const auto& [before, mine, theirs, both] : cases) {
        const auto common = changed({}, before, 1);
        const ToldTexts told{std::make_shared<SharedText>(common)};
        const auto known = edit_to_known(changed(common, theirs, 3), told);
        auto text = changed(common, mine, 2);
        take_unnamed(text, told, theirs, known, copy_writer);
        EXPECT_EQ(text_of(text), both);
        take_unnamed(text, told, theirs, known, copy_writer);
        EXPECT_EQ(text_of(text), both) << "the second time";
    }
}

/// Two people take the same copy, and each has something else beside it.
TEST(UnnamedText, IsNamedAlikeByEverybody) {
    const auto common = changed({}, u"milk\ntea\n", 1);
    const ToldTexts told{std::make_shared<SharedText>(common)};
    auto one = changed(common, u"milk\nbread\ntea\n", 2), other = changed(common, u"tea\n", 3);
    for (auto* text : {&one, &other})
        take_unnamed(*text, told, u"milk\nred eggs\ntea\n", {}, copy_writer);
    auto both = one;
    ASSERT_TRUE(both.merge(other) && other.merge(one));
    EXPECT_EQ(text_of(both), text_of(other));
    EXPECT_EQ(text_of(both), "bread\nred eggs\ntea\n");
}

/// The true letters arrive after those that were made up for them, or the other way round.
TEST(UnnamedText, StandsOnceWhenItsNamesArrive) {
    const auto common = changed({}, u"milk\n", 1), theirs = changed(common, u"milk\neggs\n", 2);
    const ToldTexts told{std::make_shared<SharedText>(common)};
    auto mine = common, named = theirs;
    take_unnamed(mine, told, theirs.units(), {}, copy_writer);
    drop_twins(mine, named);
    ASSERT_TRUE(mine.merge(named));
    EXPECT_EQ(text_of(mine), "milk\neggs\n");
    EXPECT_EQ(mine.letters(), theirs.letters());
}

/// What was deleted in one place and written in another one isn't gone for programs without names.
TEST(UnnamedText, TellsOlderProgramsOnlyWhatIsGone) {
    const auto common = changed({}, u"milk\nred tea\nbread\n", 1);
    const ToldTexts told{std::make_shared<SharedText>(common)};
    const auto mine = changed(changed(common, u"red tea\n", 2), u"red tea\nmilk\n", 2);
    const auto known = edit_to_known(mine, told);
    ASSERT_TRUE(known);
    EXPECT_EQ(textop::utf16_to_string(*known->apply(mine.units())), "bread red tea\nmilk\n");
}

} // namespace velmo::notes
