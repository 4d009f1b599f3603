#include "net/keep_alive.h"

#include "net/link_session.h"

#include <gtest/gtest.h>

namespace velmo::net {
namespace {

using namespace std::chrono_literals;
using Step = KeepAlive::Step;

/// A session in which only the events of the test happen; times count from its start.
class Quiet {
public:
    /// Advances to the next step, and returns when it is due and what it is.
    std::pair<std::chrono::seconds, Step> next() {
        for (;;) {
            now = keep_alive.next();
            auto step = keep_alive.due(now, received);
            if (step == Step::Ping)
                keep_alive.sent(KeepAlive::Sent::Ping, now, received);
            if (step != Step::Wait)
                return {std::chrono::duration_cast<std::chrono::seconds>(now - start), step};
        }
    }

    Clock::time_point start = Clock::now();
    Clock::time_point now = start;
    std::uint64_t received = 0;
    KeepAlive keep_alive{LinkTimes(), start};
};

} // namespace

TEST(KeepAlive, GivesUpTenSecondsAfterAnUnansweredPing) {
    Quiet quiet;
    EXPECT_EQ(quiet.next(), std::pair(25s, Step::Ping));
    EXPECT_EQ(quiet.next(), std::pair(35s, Step::GiveUp));
}

TEST(KeepAlive, AsksFiveSecondsAfterAFrameWithoutEcho) {
    Quiet quiet;
    quiet.keep_alive.sent(KeepAlive::Sent::Frame, quiet.start + 1s, 0);
    quiet.keep_alive.sent(KeepAlive::Sent::Frame, quiet.start + 4s, 0); // doesn't postpone it
    EXPECT_EQ(quiet.next(), std::pair(6s, Step::Ping));
    EXPECT_EQ(quiet.next(), std::pair(11s, Step::GiveUp));
}

TEST(KeepAlive, AnyReceivedByteCountsAsAnAnswer) {
    Quiet quiet;
    EXPECT_EQ(quiet.next(), std::pair(25s, Step::Ping));
    quiet.received = 1;
    EXPECT_EQ(quiet.next(), std::pair(50s, Step::Ping));
    quiet.keep_alive.heard();
    EXPECT_EQ(quiet.next(), std::pair(75s, Step::Ping));
    EXPECT_EQ(quiet.next(), std::pair(85s, Step::GiveUp));
}

TEST(KeepAlive, AsksAtOnceWhenTheConnectionMayBeDead) {
    Quiet quiet;
    quiet.keep_alive.doubt(quiet.start + 3s, 0);
    EXPECT_EQ(quiet.next(), std::pair(3s, Step::Ping));
    quiet.received = 1;
    quiet.keep_alive.doubt(quiet.start + 6s, 1);
    EXPECT_EQ(quiet.next(), std::pair(6s, Step::Ping));
    quiet.keep_alive.doubt(quiet.start + 9s, 1); // doesn't put off the end
    EXPECT_EQ(quiet.next(), std::pair(11s, Step::GiveUp));
}

TEST(SendRate, LetsThirtyFramesThroughAndThenSixtyASecond) {
    auto now = Clock::now();
    SendRate rate(now);
    for (int i = 0; i < 30; ++i) {
        ASSERT_EQ(rate.ready_at(now), now) << i;
        rate.spend();
    }
    EXPECT_NEAR((rate.ready_at(now) - now) / 1us, 16'667, 1);

    now += 1s;
    int frames = 0;
    for (; rate.ready_at(now) == now; ++frames)
        rate.spend();
    EXPECT_EQ(frames, 30); // silence doesn't save up more than one burst
}

} // namespace velmo::net
