/*
 * Checks how polls are cleaned up before use and what a file reference leaves out of its core.
 * Normalizing trims, clips and removes doubles, and it fails if too little or too much remains.
 */
#include "core/records.h"

#include <gmock/gmock.h>

namespace velmo {

using testing::ElementsAre;

TEST(PollSpec, NormalizeTrimsClipsAndRemovesDoubles) {
    // Doubles are found without regard to case, and the first spelling stays. A false for several
    // choices becomes std::nullopt, so both forms compare equal.
    PollSpec poll{"  Lunch? ", {"Pizza", "pizza ", "", "Soup"}, false};
    EXPECT_EQ(poll.normalize(), (PollSpec{"Lunch?", {"Pizza", "Soup"}, std::nullopt}));

    // Trimming comes before clipping: the question is cut to 300 characters, and the space that is
    // now last stays. Both Greek words are equal although the small final sigma has a form of its
    // own.
    PollSpec long_one{std::string(299, 'q') + "  ?", {"ΌΣΟΣ", "όσος", std::string(101, 'a') + "x"}, true};
    EXPECT_EQ(long_one.normalize(),
              (PollSpec{std::string(299, 'q') + ' ', {"ΌΣΟΣ", std::string(100, 'a')}, true}));
}

TEST(PollSpec, RefusesNoQuestionAndTooFewOrTooManyOptions) {
    EXPECT_FALSE((PollSpec{" ", {"a", "b"}, {}}).normalize());
    // The three options are one and the same after trimming and ignoring case, and a poll needs
    // two.
    EXPECT_FALSE((PollSpec{"?", {"a", "A", " a"}, {}}).normalize());
    PollSpec poll{"?", {}, {}};
    // The letters a to l make twelve options, the most that are allowed.
    for (char option = 'a'; option <= 'l'; ++option)
        poll.opts.emplace_back(1, option);
    EXPECT_EQ(poll.normalize(), poll);
    poll.opts.emplace_back("m");
    EXPECT_FALSE(poll.normalize());
}

TEST(PollSpec, CleanChoicesKeepsOnlyValidOnes) {
    PollSpec single{"?", {"a", "b", "c"}, {}}, multi{"?", {"a", "b", "c"}, true};
    // 5 is no option, so the first valid choice is 2, and a single choice ends there. With several
    // choices the result is sorted and has no doubles.
    EXPECT_THAT(single.clean_choices({5, 2, 0}), ElementsAre(2));
    EXPECT_THAT(multi.clean_choices({2, -1, 0, 2, 3}), ElementsAre(0, 2));
    EXPECT_THAT(multi.clean_choices({}), ElementsAre());
}

TEST(FileRef, CoreLeavesOutKeyAndPlaces) {
    FileRef file{"i", "n", "m", 7, "k", "s", "t", "key", "b", "g", "in", 2.5, StickerRef{"x", "y", {}}};
    auto stripped = FileRef::from_core(file.core());
    // Makes sure that something was left out at all, before the next lines name exactly what.
    EXPECT_NE(stripped, file);
    file.key = file.blob = file.get = file.inline_content = std::nullopt;
    EXPECT_EQ(stripped, file);
}

} // namespace velmo
