/*
 * Takes a poll through its life among running users: creation, voting, withdrawal and closing. A
 * second test writes votes straight into one user's store to check which of two competing votes is
 * kept, without depending on delivery.
 */
#include "messenger/polls.h"

#include "messenger/polls/votes.h"
#include "messenger/tests/group_test.h"

namespace velmo {
namespace {

using testing::ElementsAre;

// Gives the number of voters by option, in the poll's order. The poll is dereferenced unchecked,
// so wait until it has arrived before calling this.
std::vector<std::size_t> votes_in(const std::optional<PollView>& poll) {
    std::vector<std::size_t> votes;
    for (const auto& option : poll->options)
        votes.push_back(option.voters.size());
    return votes;
}

struct PollTest : GroupTest {
    static std::optional<PollView> poll(const User& user, const std::string& message) {
        const auto entry = views::message(user.messenger(), message);
        return entry ? entry->poll : std::nullopt;
    }
};

TEST_F(PollTest, IsVotedOnAndClosed) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    // The question is trimmed, and "pizza " is dropped as a repetition of "Pizza", as is the blank
    // option. That leaves Pizza at 0 and Soup at 1, the indexes used below.
    const auto lunch = operations::create_poll(
                           ada, group, {.question = " Lunch? ", .options = {"Pizza", "Soup", "pizza ", " "}})
                           .wait()
                           .value();
    ASSERT_TRUE(eventually([&] { return poll(ben, lunch) && poll(cleo, lunch); }));
    EXPECT_EQ(poll(ben, lunch)->question, "Lunch?");
    // Ben hasn't voted yet, so the votes are hidden from him, while Ada, who created the poll,
    // sees them at once.
    EXPECT_FALSE(poll(ben, lunch)->shows_votes());
    EXPECT_TRUE(poll(ada, lunch)->shows_votes());

    ASSERT_TRUE(operations::vote(ben, lunch, {1, 0}).wait()); // with a single choice, the first one counts
    ASSERT_TRUE(operations::vote(cleo, lunch, {0}).wait());
    ASSERT_TRUE(eventually([&] { return votes_in(poll(ada, lunch)) == std::vector<std::size_t>{1, 1}; }));
    EXPECT_TRUE(poll(ben, lunch)->options[1].mine);
    EXPECT_THAT(poll(ada, lunch)->options[0].voters, ElementsAre(cleo.account()));

    // A vote can be changed and withdrawn, even after the clock was set back.
    run(ben, "UPDATE pollVote SET ts = ts + 3600000 WHERE voter = ''");
    // Ben's own vote has an empty voter in his store and his account in Ada's, so both copies are
    // moved ahead. The withdrawal must still count as newer than a vote whose time lies 3,600,000
    // in the future.
    run(ada, "UPDATE pollVote SET ts = ts + 3600000 WHERE voter = ?", ben.account());
    ASSERT_TRUE(operations::vote(ben, lunch, {}).wait());
    ASSERT_TRUE(eventually([&] { return votes_in(poll(ada, lunch)) == std::vector<std::size_t>{1, 0}; }));

    EXPECT_EQ(operations::end_poll(ben, lunch).wait().error(), MessengerError::NotAllowed);
    ASSERT_TRUE(operations::end_poll(ada, lunch).wait());
    // The closing has to reach Ben first, because the refusal expected next depends on his copy of
    // the poll.
    ASSERT_TRUE(eventually([&] { return poll(ben, lunch)->closed_at.has_value(); }));
    EXPECT_EQ(operations::vote(ben, lunch, {0}).wait().error(), MessengerError::NotAllowed);
    // Ben has withdrawn his vote, so it is the closing that shows him the result.
    EXPECT_TRUE(poll(ben, lunch)->shows_votes());
    // "Yes" and "yes" count as one option, and one option doesn't make a poll.
    EXPECT_EQ(
        operations::create_poll(ada, group, {.question = "?", .options = {"Yes", "yes"}}).wait().error(),
        MessengerError::NotAPoll);
}

/// Everything that belongs to a poll can arrive in any order.
TEST_F(PollTest, TheNewestVoteCountsWhateverComesFirst) {
    auto vote = [](std::string id, std::int64_t ts, std::vector<std::int64_t> choices) {
        return Vote{.id = std::move(id),
                    .ts = ts,
                    .poll = "poll",
                    .conversation = "g:club",
                    .voter = "ben",
                    .choices = std::move(choices),
                    .record = {}};
    };
    const auto stored = [&] { return ada.find<std::string>("SELECT choices FROM pollVote").front(); };
    struct Case {
        Vote vote;
        bool changes;
        std::string stored;
    };
    // The cases build on each other, since they all concern the same voter and poll. A later time
    // wins, and at equal times the greater id does: "c" at 100 replaces "b" at 100, but "c" at 99
    // doesn't. Choices are sorted, and repeated or out-of-range ones dropped, so 3, 1, 3, -1, 12,
    // 0 becomes "0 1 3". The id of 65 characters is turned down despite its time of 200; had it
    // been stored, "d" at 101 would lose. An empty vote keeps its row, with no choices.
    const std::vector<Case> cases{
        {vote("b", 100, {3, 1, 3, -1, 12, 0}), true, "0 1 3"},
        {vote("b", 100, {5}), false, "0 1 3"},
        {vote("a", 100, {5}), false, "0 1 3"},
        {vote("c", 99, {5}), false, "0 1 3"},
        {vote("c", 100, {5}), true, "5"},
        {vote(std::string(65, 'x'), 200, {6}), false, "5"},
        {vote("d", 101, {}), true, ""},
    };
    for (const auto& test : cases) {
        const auto changes =
            ada->state().store->write([&](sqlite::Connection& db) { return polls::vote(db, test.vote); });
        EXPECT_EQ(changes.value(), test.changes) << test.vote.id << test.vote.ts;
        EXPECT_EQ(stored(), test.stored);
    }
}

} // namespace
} // namespace velmo
