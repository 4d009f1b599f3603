#include "messenger/engine/event_ring.h"

#include <gtest/gtest.h>

#include <thread>

namespace velmo {
namespace {

struct EventRingTest : testing::Test {
    std::shared_ptr<EventRing> ring = std::make_shared<EventRing>();

    void send(int count) {
        for (int i = 0; i < count; ++i)
            ring->send(events::MessagesChanged{std::to_string(next++)});
    }
    static std::string name_of(const std::optional<Event>& event) {
        return event ? std::get<events::MessagesChanged>(*event).conversation : "nothing";
    }
    int next = 0;
};

TEST_F(EventRingTest, GivesEachReceiverWhatFollowsItsSubscription) {
    send(3);
    Subscription early(ring, {});
    send(1);
    Subscription late(ring, {});
    send(1);

    EXPECT_EQ(name_of(early.next()), "3");
    EXPECT_EQ(name_of(early.next()), "4");
    EXPECT_EQ(name_of(early.next()), "nothing");
    EXPECT_EQ(name_of(late.next()), "4");
    EXPECT_EQ(name_of(late.next()), "nothing");
}

TEST_F(EventRingTest, TellsAReceiverThatFellBehind) {
    Subscription slow(ring, {});
    send(EventRing::capacity + 1);
    auto mark = slow.next();
    ASSERT_TRUE(mark && std::holds_alternative<events::Refresh>(*mark));
    EXPECT_EQ(std::get<events::Refresh>(*mark).missed, 1);
    for (std::size_t i = 1; i <= EventRing::capacity; ++i)
        ASSERT_EQ(name_of(slow.next()), std::to_string(i));
    EXPECT_EQ(name_of(slow.next()), "nothing");
}

TEST_F(EventRingTest, RingsOnceUntilEverythingIsRead) {
    int rung = 0;
    Subscription subscription(ring, [&] { ++rung; });
    send(5);
    EXPECT_EQ(rung, 1);
    while (subscription.next()) {
    }
    send(1);
    EXPECT_EQ(rung, 2);
}

// With the thread sanitizer, this also checks that nothing is shared without its lock.
TEST_F(EventRingTest, KeepsTheOrderOfEachSender) {
    Subscription subscription(ring, {});
    auto send_all = [&](const std::string& sender) {
        for (int i = 0; i < 400; ++i)
            ring->send(events::Typing{sender, std::to_string(i)});
    };
    std::jthread first(send_all, "first");
    std::jthread second(send_all, "second");
    std::map<std::string, int> expected;
    while (expected["first"] + expected["second"] < 800) {
        if (auto event = subscription.next()) {
            auto& typing = std::get<events::Typing>(*event);
            ASSERT_EQ(typing.account, std::to_string(expected[typing.conversation]++));
        }
    }
}

} // namespace
} // namespace velmo
