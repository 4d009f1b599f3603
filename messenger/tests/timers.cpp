#include "messenger/running/expiry.h"
#include "messenger/tests/chat_test.h"

namespace velmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Ada has started a secret chat with Ben.
struct TimerTest : ChatTest {
    std::string secret;

    TimerTest() {
        start(ada);
        start(ben);
        secret = operations::start_secret_chat(ada, ben.account(), 3600).wait().value();
        EXPECT_TRUE(eventually([&] { return timer(ben) == 3600; }));
    }
    std::optional<std::int64_t> timer(const User& user) const {
        const auto chat = views::chat_entry(user.messenger(), secret);
        return chat ? std::optional(chat->timer) : std::nullopt;
    }
    std::string write(User& user, std::string text) const {
        return operations::send_text(user, secret, {.text = std::move(text)}).wait().value();
    }
    std::vector<std::string> lines(const User& user) const {
        return user.find<std::string>("SELECT text FROM message WHERE conv = ? ORDER BY ts, rowid", secret);
    }
};

TEST_F(TimerTest, TheNewestCountsOnBothSides) {
    EXPECT_EQ(views::chat_entry(ben.messenger(), secret)->kind, ChatKind::Secret);
    ASSERT_TRUE(operations::set_timer(ben, secret, 60).wait());
    ASSERT_TRUE(eventually([&] { return timer(ada) == 60; }));
    EXPECT_THAT(lines(ada), ElementsAre("Messages disappear after 1 min"));

    // Both set the timer while they can't hear each other.
    ada->stop();
    ben->stop();
    ASSERT_TRUE(operations::set_timer(ben, secret, 86'400).wait());
    std::this_thread::sleep_for(
        std::chrono::milliseconds(20)); // if both were set at the same moment, the longer one counts
    ASSERT_TRUE(operations::set_timer(ada, secret, -5).wait());
    start(ada);
    start(ben);
    EXPECT_TRUE(eventually([&] { return waiting_of(ada).empty() && waiting_of(ben).empty(); }));
    EXPECT_TRUE(eventually([&] { return timer(ada) == 0 && timer(ben) == 0; }));
}

/// Ben set the timer while his clock was days ahead, so everybody else has ignored it.
TEST_F(TimerTest, CanBeChangedAfterAClockWasDaysAhead) {
    const auto set_ahead = [&] {
        ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) {
            return db.run(
                "UPDATE conversation SET rosterTs = rosterTs + ?1, heardTs = heardTs + ?1 WHERE id = ?2",
                2 * 86'400'000, secret);
        }));
    };
    set_ahead();
    ASSERT_TRUE(operations::set_timer(ada, secret, 60).wait());
    EXPECT_TRUE(eventually([&] { return timer(ben) == 60; }));
    set_ahead();
    ASSERT_TRUE(operations::set_timer(ben, secret, 3600).wait());
    EXPECT_TRUE(eventually([&] { return timer(ada) == 3600; }));
}

TEST_F(TimerTest, OutlivesTheChatThatOneSideDeletes) {
    ASSERT_TRUE(operations::delete_chat(ben, secret).wait());
    write(ada, "Still there?");
    ASSERT_TRUE(eventually([&] { return !lines(ben).empty(); }));
    EXPECT_EQ(timer(ben), 3600);
    EXPECT_TRUE(views::message_page(ben.messenger(), secret, 1)->front().expires_at);
}

TEST_F(TimerTest, NothingOfAMessageIsLeftWhenItsTimeIsOver) {
    ASSERT_TRUE(operations::set_timer(ada, secret, 1).wait());
    ASSERT_TRUE(eventually([&] { return timer(ben) == 1; }));
    ben->stop();
    write(ada, "gone soon"); // it is waiting on the server or in the outbox
    EXPECT_TRUE(
        eventually([&] { return ada.find<int>("SELECT 1 FROM message WHERE type = 'text'").empty(); }));
    EXPECT_THAT(ada.find<int>("SELECT 1 FROM messageSearch WHERE messageSearch MATCH 'gone'"), IsEmpty());
    EXPECT_EQ(views::chat_entry(ada.messenger(), secret)->preview, std::nullopt);
    start(ben);
    EXPECT_TRUE(
        eventually([&] { return !ben.find<int>("SELECT 1 FROM message WHERE type = 'text'").empty(); }));
    EXPECT_TRUE(
        eventually([&] { return ben.find<int>("SELECT 1 FROM message WHERE type = 'text'").empty(); }));
}

} // namespace
} // namespace velmo
