#include "core/shared_text.h"

#include "core/tests/random_edits.h"

#include <gmock/gmock.h>

namespace velmo {

namespace {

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
            {u"买茶", u"买红茶", u"买茶叶", u"买红茶叶"},
        };
    for (const auto& [before, one, other, both] : cases) {
        const auto common = changed({}, before, {9, 1});
        for (const auto& [mine, theirs] : {std::pair(one, other), std::pair(other, one)}) {
            auto text = changed(common, mine, {mine == one ? 1U : 2U, 1});
            ASSERT_TRUE(text.merge(changed(common, theirs, {theirs == one ? 1U : 2U, 1})));
            EXPECT_EQ(textop::utf16_to_string(text.units()), textop::utf16_to_string(both));
        }
    }
}

/// An older copy of somebody's data is back, or somebody does it on purpose.
TEST(SharedText, NoticesNamesThatWereUsedTwice) {
    const auto common = changed({}, u"milk\n", {1, 1});
    auto one = changed(common, u"milk\ntea\n", {1, 6});
    EXPECT_FALSE(one.merge(changed(common, u"milk\nham\n", {1, 6})));
    EXPECT_FALSE(one.merge(changed(common, u"tea\nmilk\n", {1, 6})));
    EXPECT_FALSE(one.is_unused({1, 6}));
    EXPECT_TRUE(one.is_unused({1, 10}));

    auto last = changed({}, u"milk", {1, 1}), probe = last;
    probe.end_last_line();
    const auto first = probe.name_at(4);
    last.refuse(LetterNames({{first, 4'000'000'000}})); // trying one after the other would take a minute
    last.end_last_line();
    EXPECT_EQ(last.name_at(4), (LetterName{first.writer, 4'000'000'000}));
}

TEST(SharedText, IsReadWithManyGaps) {
    constexpr std::uint32_t count = 20'000;
    auto text = changed({}, std::u16string(2 * count, u'a'), {1, 1});
    std::vector<LetterRange> gaps;
    for (std::uint32_t i = 1; i < 2 * count; i += 2)
        gaps.push_back({{1, i}, i + 1});
    text.erase(LetterNames(std::move(gaps)));
    EXPECT_TRUE(SharedText::read(text.units(), text.names()));
}

/// Otherwise, somebody could make a note too large to be sent.
TEST(SharedText, RefusesMoreWritersThanFitIntoAFrame) {
    SharedText text;
    for (std::uint32_t i = 1; i <= 15'000; ++i) {
        LetterName next{i * 0x123456789ABU, 2'000'000'000};
        TextOp op;
        op.retain(text.units().size());
        op.insert(u"a");
        ASSERT_TRUE(text.edit(op, next));
    }
    EXPECT_FALSE(SharedText::read(text.units(), text.names()));
}

/// Two people named the same letters, each at another place, or one of them has deleted them since.
TEST(SharedText, KeepsMadeUpLettersOnce) {
    constexpr std::uint64_t copy = LetterName::made_up | 7 << 20;
    const auto common = changed({}, u"milk\ntea\n", {9, 1});
    auto one = common, other = changed(common, u"tea\n", {1, 1});
    one.insert(5, u"eggs\n", {copy, 2});
    other.insert(4, u"eggs\n", {copy, 2});
    ASSERT_NE(one.name_at(5), other.name_at(4));
    EXPECT_TRUE(one.has_made_up_for(other));
    EXPECT_EQ(one.seen_anywhere().within({{copy, 1}, 9}), LetterNames({{{copy, 2}, 7}}));

    auto both = one;
    ASSERT_TRUE(both.merge(other) && other.merge(one));
    EXPECT_EQ(both.units(), other.units());
    EXPECT_EQ(both.units().size(), std::u16string_view(u"eggs\ntea\n").size());

    auto later = common;
    later.refuse(LetterNames({{{copy, 2}, 7}}));
    ASSERT_TRUE(later.merge(one));
    EXPECT_EQ(later.units(), common.units());
}

/// Somebody makes up where letters stand.
TEST(LetterOrder, HasNoPlaceForCircles) {
    const LetterRun first{{1, 1}, {.beside = {}}}, second{{2, 1}, {.beside = {1, 1}}};
    const LetterNames letters({{{1, 1}, 3}, {{2, 1}, 2}});
    EXPECT_TRUE(LetterOrder({first, second}).sorted(letters));
    EXPECT_FALSE(LetterOrder({second}).sorted(letters));
    EXPECT_FALSE(LetterOrder({{{1, 1}, {.beside = {2, 1}}}, second}).sorted(letters));
    EXPECT_FALSE(LetterOrder({{{1, 1}, {.beside = {1, 2}}}, second}).sorted(letters));
}

/// Several people edit texts apart, and merge them in any order.
TEST(SharedText, EverybodyEndsWithTheSameText) {
    for (unsigned seed = 0; seed < 3000; ++seed) {
        RandomEdits random(seed);
        std::vector<SharedText> texts(2 + seed % 3);
        std::vector<LetterName> next;
        for (std::size_t i = 0; i < texts.size(); ++i)
            next.push_back({i + 1, 1});
        for (int step = 0; step < 30; ++step) {
            const auto who = random.below(texts.size());
            auto& text = texts[who];
            const auto before = text.units();
            if (random.below(3) > 0) {
                const auto op = random.edit(before.size());
                ASSERT_TRUE(text.edit(op, next[who]));
                ASSERT_EQ(text.units(), op.apply(before));
            } else {
                const auto change = text.merge(texts[random.below(texts.size())]);
                ASSERT_TRUE(change) << seed;
                ASSERT_EQ(change->apply(before), text.units());
            }
            const auto again = SharedText::read(text.units(), text.names());
            ASSERT_TRUE(again) << seed;
            ASSERT_EQ(again->names(), text.names());
        }
        for (int round = 0; round < 3; ++round)
            for (auto& text : texts)
                for (const auto& other : texts)
                    ASSERT_TRUE(text.merge(other)) << seed;
        for (const auto& text : texts) {
            ASSERT_EQ(textop::utf16_to_string(text.units()), textop::utf16_to_string(texts.front().units()))
                << seed;
            ASSERT_TRUE(text.is_known_to(texts.front()));
        }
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
        there = text;
        for (int step = 0; step < 10; ++step) {
            text.edit(random.edit(text.units().size()), ours);
            there.edit(random.edit(there.units().size()), theirs);
        }
        ASSERT_TRUE(text.merge(there));
        int steps = 0;
        for (; !text.is_known_to(there); ++steps) {
            ASSERT_LT(steps, 200);
            const auto next = there.towards(text, 1 + random.below(6));
            const auto op = there.edit_to(next);
            ASSERT_TRUE(op);
            ASSERT_TRUE(there.apply(*op, next.names_since(there))) << seed;
            ASSERT_EQ(there.units(), next.units());
        }
        ASSERT_EQ(there.units(), text.units());
    }
}

} // namespace velmo
