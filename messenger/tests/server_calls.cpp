#include "messenger/calls/reports.h"
#include "messenger/tests/call_test.h"
#include "messenger/tests/group_test.h"

#include <boost/asio/use_future.hpp>

namespace velmo {
namespace {

using Reason = events::CallEnded::Reason;

struct ServerCallsTest : ChatTest {
    const TestDevices devices;

    void start_all() {
        for (auto* user : {&ada, &ben})
            start(*user);
        for (const auto& [user, other] : {std::pair(&ada, &ben), std::pair(&ben, &ada)})
            ASSERT_TRUE(eventually([&] { return (*user)->state().presence.is_online(other->account()); }));
    }
};

TEST_F(ServerCallsTest, RingInAChat) {
    start_all();
    ASSERT_TRUE(operations::start_call(ada, chat, operations::CallRoad::Server, true).wait());
    const auto id = ben.expect<events::CallOffered>().call;
    ASSERT_TRUE(operations::answer_call(ben, id).wait());
    ASSERT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
    EXPECT_TRUE(views::call(ada)->server);
    EXPECT_TRUE(views::call(ada)->host);
    EXPECT_FALSE(views::call(ben)->host);
    EXPECT_FALSE(operations::write_in_call(ada, "unheard").wait());
    EXPECT_EQ(other_in_call(ben).sound_volume, 1);

    ASSERT_TRUE(operations::set_camera(ada, true).wait());
    ASSERT_TRUE(operations::share_screen(ada, "test:pattern", ScreenQuality{1280, 15}).wait());
    ASSERT_TRUE(eventually([&] { return sees(ben, VideoKind::Camera) && sees(ben, VideoKind::Screen); }));
    ASSERT_TRUE(operations::set_microphone(ben, false).wait());
    EXPECT_TRUE(eventually([&] { return !other_in_call(ada).mic; }));

    // While the connection is lost, nobody is shown as speaking.
    ASSERT_TRUE(eventually([&] { return other_in_call(ben).speaking; }));
    const auto serial = ben->state().calls->with([](auto& table) { return table.current->serial; });
    asio::post(ben->state().calls->reports, asio::use_future([&] {
                   calls::take_report(ben->state(), serial,
                                      rtc::call_report::Link{rtc::RoomState::Connecting});
                   EXPECT_TRUE(views::call(ben)->reconnecting);
                   EXPECT_FALSE(other_in_call(ben).speaking);
               }))
        .get();
    ASSERT_TRUE(operations::leave_call(ada).wait());
}

TEST_F(ServerCallsTest, OpenByTheirLink) {
    start_all();
    EXPECT_EQ(operations::lock_call(ada, true).wait().error(), MessengerError::NoCall);
    const auto own = operations::start_link_call(ada).wait();
    ASSERT_TRUE(own);
    const auto link = views::call(ada)->link;
    EXPECT_EQ(views::call(ada)->id, *own);
    EXPECT_EQ(operations::join_link_call(ben, "https://velmo.example/s/nothing").wait().error(),
              MessengerError::BadLink);
    ASSERT_TRUE(operations::join_link_call(ben, link).wait());
    EXPECT_EQ(operations::join_link_call(ben, link).wait().error(), MessengerError::InCall);
    ASSERT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));

    EXPECT_EQ(operations::end_call_for_everyone(ben).wait().error(), MessengerError::NotAllowed);
    ASSERT_TRUE(operations::lock_call(ada, true).wait());
    EXPECT_TRUE(eventually([&] { return views::call(ada)->locked; }));
    ASSERT_TRUE(operations::remove_from_call(ada, other_in_call(ada).peer).wait());
    auto ended = ben.expect<events::CallEnded>();
    EXPECT_EQ(ended.reason, Reason::Closed);
    EXPECT_EQ(ended.word, "removed");
    ASSERT_TRUE(operations::join_link_call(ben, link).wait());
    ended = ben.expect<events::CallEnded>();
    EXPECT_EQ(ended.reason, Reason::Refused);
    EXPECT_EQ(ended.word, "locked");

    ASSERT_TRUE(operations::end_call_for_everyone(ada).wait());
    EXPECT_EQ(ada.expect<events::CallEnded>().word, "ended");
}

TEST_F(ServerCallsTest, LeaveTheirLinksForSixHours) {
    start_all();
    std::vector<std::string> made;
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(operations::start_link_call(ada).wait());
        made.push_back(views::call(ada)->link);
        ASSERT_TRUE(operations::leave_call(ada).wait());
    }
    const auto age = [&](std::size_t link, std::chrono::milliseconds by) {
        ada->state().calls->with([&](calls::Table& table) { table.links[link].created_at -= by.count(); });
    };
    age(0, std::chrono::hours(6));
    age(1, std::chrono::hours(6) - std::chrono::minutes(1));
    const auto links = views::recent_call_links(ada);
    ASSERT_EQ(links.size(), 2U);
    EXPECT_EQ(links[0].link, made[2]);
    EXPECT_EQ(links[1].link, made[1]);
}

TEST_F(GroupTest, WhoLosesTheirConnectionIsOfferedTheWayBack) {
    const TestDevices devices;
    start_all();
    const auto group = form_group({&ben});
    ASSERT_TRUE(operations::start_call(ada, group, operations::CallRoad::Server).wait());
    ASSERT_TRUE(operations::answer_call(ben, ben.expect<events::CallOffered>().call).wait());
    for (auto* user : {&ben, &ada}) { // Ada is the host
        ASSERT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
        auto& calls = *(*user)->state().calls;
        const auto serial = calls.with([](auto& table) { return table.current->serial; });
        asio::post(calls.reports, asio::use_future([&] {
                       calls::take_report((*user)->state(), serial, rtc::call_report::Closed{"disconnected"});
                   }))
            .get();
        ASSERT_FALSE(views::call(*user));
        ASSERT_TRUE(operations::join_call(*user, group).wait());
        EXPECT_EQ(views::call(*user)->host, user == &ada);
    }
    EXPECT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
}

TEST_F(GroupTest, ACallThatEndedMeanwhileIsNoLongerOffered) {
    const TestDevices devices;
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group, operations::CallRoad::Server).wait());
    ben.expect<events::CallOffered>();
    const auto offer =
        ben->state().calls->with([&](calls::Table& table) { return table.of_groups.at(group); });
    const auto ben_comes_back = [&] {
        ben->state().calls->with(
            [&](calls::Table& table) { table.of_groups.insert_or_assign(group, offer); });
        ASSERT_TRUE(server->hooks().drop(ben.account(), ServerHooks::Ending::Cut));
        ben.expect<events::LinkReport>();
    };
    ben_comes_back();
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_FALSE(views::group_calls(ben).empty());

    ASSERT_TRUE(operations::end_call_for_everyone(ada).wait());
    ASSERT_TRUE(eventually([&] { return !views::call(ada) && views::group_calls(ben).empty(); }));
    ben_comes_back(); // as if nobody could have told him
    EXPECT_TRUE(eventually([&] { return views::group_calls(ben).empty(); }));
}

/// Otherwise the call would end for everybody a moment later.
TEST_F(GroupTest, AHostWhoseProgramDiedComesBackAsTheHost) {
    const TestDevices devices;
    start_all();
    const auto group = form_group({&ben});
    ASSERT_TRUE(operations::start_call(ada, group, operations::CallRoad::Server).wait());
    ASSERT_TRUE(operations::answer_call(ben, ben.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(eventually([&] { return hears(ben, 1); }));
    ada->state().net.stop(); // nobody hears that she leaves
    ada.close();
    ada.open();
    start(ada);
    ASSERT_TRUE(eventually([&] { return !views::group_calls(ada).empty(); }));
    ASSERT_TRUE(operations::join_call(ada, group).wait());
    EXPECT_TRUE(views::call(ada)->host);
    ASSERT_TRUE(eventually([&] { return hears(ada, 1); }));
    ASSERT_TRUE(operations::end_call_for_everyone(ada).wait());
    EXPECT_EQ(ben.expect<events::CallEnded>().word, "ended");
}

} // namespace
} // namespace velmo
