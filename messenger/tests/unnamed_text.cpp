#include "messenger/notes/unnamed_text.h"

#include "messenger/notes/twins.h"
#include "messenger/notes/words.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace velmo::notes {
namespace {

constexpr std::uint64_t copy_writer = LetterName::made_up | 7 << 20;

SharedText changed(SharedText text, std::u16string_view after, std::uint64_t writer) {
    LetterName next{writer, 1};
    EXPECT_TRUE(text.edit(textop::diff(text.units(), after), next));
    return text;
}
std::string text_of(const SharedText& text) { return textop::utf16_to_string(text.units()); }
UnnamedText unnamed(std::u16string_view text) {
    TextOp known;
    known.retain(text.size());
    return {std::u16string(text), std::move(known), copy_writer};
}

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
        const auto told = changed({}, before, 1);
        const UnnamedText copy{std::u16string(theirs), edit_to_told(changed(told, theirs, 3), told),
                               copy_writer};
        auto text = changed(told, mine, 2);
        EXPECT_TRUE(take_unnamed(text, told, copy));
        EXPECT_EQ(text_of(text), both);
        take_unnamed(text, told, copy);
        EXPECT_EQ(text_of(text), both) << "the second time";
    }
}

/// Two people take the same copy, and each has something else beside it.
TEST(UnnamedText, IsNamedAlikeByEverybody) {
    const auto told = changed({}, u"milk\ntea\n", 1);
    auto one = changed(told, u"milk\nbread\ntea\n", 2), other = changed(told, u"tea\n", 3);
    for (auto* text : {&one, &other})
        take_unnamed(*text, told, unnamed(u"milk\nred eggs\ntea\n"));
    reconcile(one, other);
    auto both = one;
    both.merge(other);
    other.merge(one);
    EXPECT_EQ(text_of(both), text_of(other));
    EXPECT_EQ(words_of(both.units()).size(), 4U) << text_of(both); // bread, red eggs and tea
}

/// The true letters arrive after those that were made up for them, or the other way round.
TEST(UnnamedText, StandsOnceWhenItsNamesArrive) {
    const auto told = changed({}, u"milk\n", 1), theirs = changed(told, u"milk\neggs\n", 2);
    auto mine = told, named = theirs;
    take_unnamed(mine, told, unnamed(theirs.units()));
    reconcile(mine, named);
    mine.merge(named);
    EXPECT_EQ(text_of(mine), "milk\neggs\n");
    EXPECT_EQ(mine.letters(), theirs.letters());
}

/// What was deleted in one place and written in another one isn't gone for programs without names.
TEST(UnnamedText, TellsOlderProgramsOnlyWhatIsGone) {
    const auto told = changed({}, u"milk\nred tea\nbread\n", 1);
    const auto mine = changed(changed(told, u"red tea\n", 2), u"red tea\nmilk\n", 2);
    const auto known = edit_to_told(mine, told).apply(mine.units()).value();
    EXPECT_EQ(std::ranges::count(words_of(known), u"bread", &Word::text), 1);
    EXPECT_EQ(words_of(known).size(), 1U);
}

} // namespace velmo::notes
