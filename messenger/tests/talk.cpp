#include "messenger/chats.h"
#include "messenger/messages.h"
#include "messenger/own_account.h"
#include "messenger/tests/chat_test.h"

/// Behaviour that only shows when two people talk over a server.
namespace velmo {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

struct TalkTest : ChatTest {
    bool becomes(const std::string& message, const std::string& status) const {
        return eventually([&] { return status_of(ada, message) == status; });
    }
};

TEST_F(TalkTest, AfterAnAbsenceEverythingComesInOrder) {
    start(ada);
    std::vector<std::string> written;
    std::string last;
    for (int i = 0; i < 100; ++i)
        last = send(ada, written.emplace_back(std::to_string(i)));
    ASSERT_TRUE(becomes(last, "sent"));
    start(ben);
    EXPECT_TRUE(becomes(last, "delivered"));
    EXPECT_EQ(texts_of(ben), written);
    EXPECT_THAT(ada.find<std::string>("SELECT msg FROM receipt WHERE state = 'delivered'"), SizeIs(100));
    EXPECT_TRUE(eventually([&] { return server->hooks().stored().empty(); }));
}

TEST_F(TalkTest, AnInvisiblePersonDoesntSayWhatArrives) {
    MyStatus invisible;
    invisible.state = StatusState::Invisible;
    ASSERT_TRUE(operations::set_status(ben, invisible).wait());
    start(ada);
    start(ben);
    const auto message = deliver(ada, "Are you there?");
    deliver(ben, "No");
    ASSERT_TRUE(operations::mark_read(ben, chat).wait());
    EXPECT_TRUE(becomes(message, "read"));
    EXPECT_THAT(ada.find<std::string>("SELECT state FROM receipt"), ElementsAre("read"));
}

TEST_F(TalkTest, WhoWasAwayLearnsLaterThatTheirMessageWasRead) {
    start(ada);
    const auto first = send(ada, "Are you there?");
    const auto second = send(ada, "Well?");
    ASSERT_TRUE(becomes(second, "sent"));
    ada->stop();
    start(ben);
    ASSERT_TRUE(eventually([&] { return texts_of(ben).size() == 2; }));
    ASSERT_TRUE(operations::mark_read(ben, chat).wait());
    ben.open();
    start(ben);
    start(ada);
    EXPECT_TRUE(becomes(first, "read"));
    EXPECT_TRUE(becomes(second, "read"));
    EXPECT_TRUE(eventually([&] { return ben.find<std::string>("SELECT msg FROM untoldReceipt").empty(); }))
        << "told once";
}

TEST_F(TalkTest, WhatIsReadWithinAMomentIsToldTogether) {
    start(ada);
    start(ben);
    for (int i = 0; i < 100; ++i)
        send(ada, "Hello?");
    ASSERT_TRUE(eventually([&] {
        return ada.find<int>("SELECT count(*) FROM message WHERE status = 'delivered'") == std::vector{100};
    }));
    // Ben's window marks one message after the other as read, as fast as it can.
    const auto events = ada->subscribe();
    const auto began = std::chrono::steady_clock::now();
    for (const auto& message : ben.find<std::string>("SELECT id FROM message")) {
        ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) {
            return db.run("UPDATE message SET status = iif(id = ?, 'received', 'seen')", message);
        }));
        ASSERT_TRUE(operations::mark_read(ben, chat).wait());
    }
    ASSERT_TRUE(eventually([&] {
        return ada.find<int>("SELECT count(*) FROM message WHERE status = 'read'") == std::vector{100};
    }));
    int changes = 0;
    while (auto event = events->next())
        changes += std::holds_alternative<events::MessagesChanged>(*event) ? 1 : 0;
    const auto moments = (std::chrono::steady_clock::now() - began) / std::chrono::milliseconds(150);
    EXPECT_LE(changes, moments + 2);
}

TEST_F(TalkTest, IgnoresWhatTheServerDeliversAgain) {
    start(ada);
    start(ben);
    server->hooks().ignore_acks(true);
    const auto kept = deliver(ada, "kept");
    const auto deleted = deliver(ada, "deleted");
    ASSERT_TRUE(operations::react(ada, kept, "👍", true).wait());
    ASSERT_TRUE(operations::react(ada, kept, "👍", false).wait());
    ASSERT_TRUE(operations::delete_for_everyone(ada, {deleted}).wait());
    ASSERT_TRUE(eventually([&] { return texts_of(ben).size() == 1; }));

    server->hooks().ignore_acks(false);
    ASSERT_TRUE(server->hooks().deliver_again(ben.account()));
    ASSERT_TRUE(eventually([&] { return server->hooks().stored().empty(); }));
    EXPECT_THAT(texts_of(ben), ElementsAre("kept"));
    EXPECT_THAT(ben.find<std::string>("SELECT emoji FROM reaction"), SizeIs(0));
    EXPECT_THAT(ben.find<int>("SELECT unread FROM conversation"), ElementsAre(1));
}

} // namespace
} // namespace velmo
