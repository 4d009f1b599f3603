/*
 * Checks a text that several people can edit apart and merge later. Each letter has a name made of
 * an author and a number, and merging goes by these names instead of by positions. Fixed cases
 * show what a merge should look like and how contradictory names are noticed. Random runs then
 * show that everybody ends with the same text in whatever order they merge, even with forged
 * names, and that one text can be brought up to another in small steps.
 */
#include "core/shared_text.h"

#include "core/tests/random_edits.h"

#include <gmock/gmock.h>

namespace velmo {

namespace {

// Works on a copy, so one text can be changed in two directions. The name is a copy too: a caller
// has to pass the first unused name of its author for each change.
SharedText changed(SharedText text, std::u16string_view after, LetterName next) {
    EXPECT_TRUE(text.edit(textop::diff(text.units(), after), next));
    return text;
}

} // namespace

TEST(SharedText, KeepsWhatEitherSideDid) {
    const std::tuple<std::u16string_view, std::u16string_view, std::u16string_view, std::u16string_view>
        cases[] = {
            {u"Buy:\n", u"Buy:\nplease lock the door\n", u"Buy:\nwe sold the car\n",
             u"Buy:\nplease lock the door\nwe sold the car\n"},
            {u"Buy:", u"Buy:\n1 bread", u"Buy:\n10 eggs", u"Buy:\n1 bread\n10 eggs"},
            {u"", u"tea", u"teabags", u"tea\nteabags"},
            {u"a b c", u"a c", u"a b c", u"a c"},
            {u"a b", u"ab", u"a x b", u"a x b"},                // only one of them knew what stands there
            {u"milk\ntea", u"tea", u"milk 2\ntea", u" 2\ntea"}, // a line that was deleted ends nothing else
            {u"milk", u"milk\ntea", u"milk 2",
             u"milk 2\ntea"}, // the last line goes on, while others add new ones
            {u"milk\ntea", u"milk", u"milk\ntea now", u"milk\n now"}, // it wasn't written behind the milk
            {u"milk\nred tea", u"milk\nhot tea", u"milk\nnuts\nred tea", u"milk\nnuts\nhot tea"},
            {u"tea", u"red tea", u"hot tea", u"red hot tea"},
            {u"call Ann", u"call Ben", u"call Cleo", u"call Ben Cleo"}, // although "Ben" ends like "Ann"
            {u"买茶", u"买红茶", u"买茶叶", u"买红茶叶"},
        };
    for (const auto& [before, one, other, both] : cases) {
        const auto common = changed({}, before, {9, 1});
        // Each case is merged both ways round and has to give the same text. An author's number
        // therefore belongs to the version, 1 for one and 2 for other, and not to the side that
        // merges.
        for (const auto& [mine, theirs] : {std::pair(one, other), std::pair(other, one)}) {
            auto text = changed(common, mine, {mine == one ? 1U : 2U, 1});
            text.merge(changed(common, theirs, {theirs == one ? 1U : 2U, 1}));
            EXPECT_EQ(textop::utf16_to_string(text.units()), textop::utf16_to_string(both));
        }
    }
}

/// Somebody has used names twice, or made up where letters stand.
TEST(SharedText, NoticesContradictions) {
    const auto tea = changed({}, u"tea", {1, 1});
    // Different authors added to the same three letters, so no name has two meanings.
    EXPECT_TRUE(changed(tea, u"red tea", {2, 1}).agrees_with(changed(tea, u"teabags", {3, 1})));
    // The same names, {1, 1} to {1, 3}, stand for other letters.
    EXPECT_FALSE(tea.agrees_with(changed({}, u"nut", {1, 1})));
    // Author 2 starts at {2, 1} in both, but once in front of the tea and once behind it. A name
    // can have only one place.
    const auto before = changed(tea, u"a tea", {2, 1}), behind = changed(tea, u"tea a", {2, 1});
    EXPECT_FALSE(before.agrees_with(behind));
}

TEST(SharedText, KnowsWhichNamesWereUsed) {
    auto text = changed({}, u"milk\ntea\n", {1, 1});
    // The first text used up {1, 1} to {1, 9}, one for each letter including the line ends, so the
    // next free name is {1, 10}.
    text = changed(text, u"milk\n", {1, 10});
    // The "t" of the deleted line. Its name stays taken, or a new letter could be mistaken for the
    // deleted one.
    EXPECT_FALSE(text.is_unused({1, 6}));
    EXPECT_TRUE(text.is_unused({1, 10}));
}

/// Somebody makes up where letters stand.
TEST(LetterOrder, HasNoPlaceForCircles) {
    // A run is placed beside a letter of another run, or beside nothing if it is the first.
    const LetterRun first{{1, 1}, {.beside = {}}}, second{{2, 1}, {.beside = {1, 1}}};
    const LetterNames letters({{{1, 1}, 3}, {{2, 1}, 2}});
    using Runs = std::vector<LetterRun>;
    EXPECT_EQ(LetterNames(LetterOrder({first, second}).sorted(letters)), letters);
    // No order exists if the neighbour is in none of the runs, if two runs stand beside each
    // other, or if a run stands beside its own second letter. The result is then empty instead of
    // an endless search.
    for (const auto& runs : {Runs{second}, Runs{{{1, 1}, {.beside = {2, 1}}}, second},
                             Runs{{{1, 1}, {.beside = {1, 2}}}, second}})
        EXPECT_TRUE(LetterOrder(runs).sorted(letters).empty());
}

/// Several people edit texts apart, and merge them in any order.
TEST(SharedText, EverybodyEndsWithTheSameText) {
    for (unsigned seed = 0; seed < 3000; ++seed) {
        RandomEdits random(seed);
        std::vector<SharedText> texts(2 + seed % 3);
        std::vector<LetterName> next;
        next.reserve(texts.size());
        // Everybody gets an author's number of their own, so that no two people ever give the same
        // name.
        for (std::size_t i = 0; i < texts.size(); ++i)
            next.push_back({i + 1, 1});
        for (int step = 0; step < 30; ++step) {
            const auto who = random.below(texts.size());
            auto& text = texts[who];
            const auto before = text.units();
            if (random.below(3) > 0) {
                const auto op = random.edit(before.size());
                ASSERT_TRUE(text.edit(op, next[who]));
                // Names must not influence a plain edit: the letters have to be those that the
                // operation gives on a text without names.
                ASSERT_EQ(text.units(), op.apply(before));
            } else {
                const auto change = text.merge(texts[random.below(texts.size())]);
                // The returned change has to lead from the old letters to the merged ones, so that
                // whoever shows the text can follow with it alone.
                ASSERT_EQ(change.apply(before), text.units());
            }
            // Letters and names together have to be enough to restore the text, as when it is
            // stored or sent.
            const auto again = SharedText::read(text.units(), text.names());
            ASSERT_TRUE(again) << seed;
            ASSERT_EQ(again->names(), text.names());
        }
        for (int round = 0; round < 3; ++round)
            for (auto& text : texts)
                for (const auto& other : texts)
                    text.merge(other);
        for (const auto& text : texts) {
            ASSERT_EQ(textop::utf16_to_string(text.units()), textop::utf16_to_string(texts.front().units()))
                << seed;
            // Equal letters don't suffice: the first text also has to know everything the others
            // know, including what was deleted.
            ASSERT_TRUE(text.is_known_to(texts.front()));
        }
    }
}

/// Somebody sends texts with the names of others.
TEST(SharedText, EverybodyEndsWithTheSameTextEvenIfNamesAreFalse) {
    for (unsigned seed = 0; seed < 2000; ++seed) {
        RandomEdits random(seed);
        std::vector<SharedText> texts(3);
        std::vector<LetterName> next{{1, 1}, {2, 1}, {3, 1}};
        for (int step = 0; step < 20; ++step) {
            const auto who = random.below(3), other = random.below(3);
            texts[who].edit(random.edit(texts[who].units().size()), next[who]);
            auto units = texts[random.below(3)].units();
            // There has to be one letter for each that the names stand for, so the foreign text is
            // cut or filled up with x. The result is well-formed, but its names stand for the
            // wrong letters.
            units.resize(texts[other].units().size(), u'x');
            if (const auto forged = SharedText::read(units, texts[other].names()); random.below(3) == 0)
                texts[who].merge(forged.value());
        }
        for (int round = 0; round < 4; ++round)
            for (auto& text : texts)
                for (const auto& other : texts)
                    text.merge(other);
        // Compares only the letters. With false names the outcome may be odd, but it has to be the
        // same for everybody.
        for (const auto& text : texts)
            ASSERT_EQ(textop::utf16_to_string(text.units()), textop::utf16_to_string(texts.front().units()))
                << seed;
    }
}

/// Frames only hold so much.
TEST(SharedText, ReachesAnotherTextInSteps) {
    for (unsigned seed = 0; seed < 2000; ++seed) {
        RandomEdits random(seed);
        SharedText text, there;
        LetterName ours{1, 1}, theirs{2, 1};
        for (int step = 0; step < 10; ++step)
            text.edit(random.edit(text.units().size()), ours);
        // Both start from a common past and are then edited apart, so there lacks some changes and
        // has others of its own.
        there = text;
        for (int step = 0; step < 10; ++step) {
            text.edit(random.edit(text.units().size()), ours);
            there.edit(random.edit(there.units().size()), theirs);
        }
        // From here on text knows everything, and there only has to catch up.
        text.merge(there);
        int steps = 0;
        for (; !text.is_known_to(there); ++steps) {
            // Each step has to make progress even with a limit of 1, or the loop would never end.
            ASSERT_LT(steps, 200);
            const auto next = there.towards(text, 1 + random.below(6));
            const auto op = there.edit_to(next);
            // Only the operation and the names that are new to there are handed over, not the
            // whole text. Together they have to give exactly the letters of the intended step.
            ASSERT_TRUE(there.apply(op, next.since(there).names())) << seed;
            ASSERT_EQ(there.units(), next.units());
        }
        ASSERT_EQ(there.units(), text.units());
    }
}

} // namespace velmo
