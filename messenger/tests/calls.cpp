#include "core/envelope.h"
#include "messenger/calls/reports.h"
#include "messenger/contacts.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/engine/sending.h"
#include "messenger/limits.h"
#include "messenger/tests/call_test.h"
#include "platform/sound/tests/test_sound_server.h"

#include <boost/asio/post.hpp>
#include <boost/asio/use_future.hpp>

namespace velmo {
namespace {

using namespace std::chrono_literals;
using Reason = events::CallEnded::Reason;
using testing::ElementsAre;
using testing::IsEmpty;

struct CallsTest : ChatTest {
    const TestDevices devices;

    void start_both() {
        start(ada);
        start(ben);
        for (const auto& [user, other] : {std::pair(&ada, &ben), std::pair(&ben, &ada)})
            ASSERT_TRUE(eventually([&] { return (*user)->state().presence.is_online(other->account()); }));
    }
    /// Ada calls Ben. Returns the call's id once it rings on his side.
    std::string ring(bool video = false) {
        EXPECT_TRUE(operations::start_call(ada, chat, operations::CallRoad::Direct, video).wait());
        const auto id =
            ada.find<std::string>("SELECT id FROM message WHERE type = 'call' ORDER BY ts").back();
        return ben.expect<events::CallOffered>([&](auto& event) { return event.call == id; }).call;
    }
    std::string talk() {
        auto call = ring();
        EXPECT_TRUE(operations::answer_call(ben, call).wait());
        EXPECT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
        return call;
    }
    static std::vector<std::string> calls_of(const User& user) {
        return user.find<std::string>("SELECT text FROM message WHERE type = 'call' ORDER BY ts");
    }
};

TEST_F(CallsTest, TwoPeopleHearSeeAndWriteToEachOther) {
    start_both();
    const auto id = ring(true);
    const auto ringing = views::ringing_call(ben);
    EXPECT_EQ(ringing->id, id);
    EXPECT_EQ(ringing->conversation, chat);
    EXPECT_EQ(ringing->caller, ada.account());
    EXPECT_TRUE(ringing->video);
    ASSERT_TRUE(operations::answer_call(ben, id).wait());
    EXPECT_FALSE(views::ringing_call(ben));
    ASSERT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
    ASSERT_TRUE(eventually([&] { return other_in_call(ben).account == ada.account(); }));
    EXPECT_TRUE(views::call(ada)->outgoing);
    EXPECT_FALSE(views::call(ben)->outgoing);
    EXPECT_EQ(views::call(ada)->id, id);
    EXPECT_EQ(operations::start_call(ada, chat).wait().error(), MessengerError::InCall);

    ASSERT_TRUE(operations::set_camera(ada, true).wait());
    ASSERT_TRUE(operations::share_screen(ada, "test:pattern", ScreenQuality{1280, 15}).wait());
    EXPECT_EQ(views::call(ada)->shared_screen, "test:pattern");
    ASSERT_TRUE(eventually([&] { return sees(ben, VideoKind::Camera) && sees(ben, VideoKind::Screen); }));
    EXPECT_TRUE(eventually([&] { return other_in_call(ben).camera && other_in_call(ben).screen; }));
    EXPECT_TRUE(views::call_video(ada, views::call(ada)->own_peer, VideoKind::Camera));
    ASSERT_TRUE(operations::stop_sharing_screen(ada).wait());
    EXPECT_TRUE(eventually([&] { return !other_in_call(ben).screen; }));

    ASSERT_TRUE(operations::write_in_call(ada, "Do you see it?").wait());
    EXPECT_EQ(ben.expect<events::CallChat>().text, "Do you see it?");
    EXPECT_FALSE(views::call_chat(ben).at(0).own);
    EXPECT_TRUE(eventually([&] { return views::call_chat(ada).size() == 1; }));
    EXPECT_TRUE(views::call_chat(ada).at(0).own);
    ASSERT_TRUE(operations::write_in_call(ada, std::string(500'000, 'x')).wait());
    EXPECT_EQ(ben.expect<events::CallChat>().text.size(), longest_text) << "and the call goes on";
    std::string marks = "a";
    while (marks.size() < 300'000)
        marks += "\u0301";
    EXPECT_EQ(operations::write_in_call(ada, marks).wait().error(), MessengerError::TooBig);

    ASSERT_TRUE(operations::set_microphone(ben, false).wait());
    EXPECT_FALSE(views::call(ben)->mic);
    EXPECT_FALSE(ada.expect<events::MicChanged>([&](auto& event) { return !event.on; }).on);

    ASSERT_TRUE(operations::leave_call(ben).wait());
    EXPECT_EQ(ben.expect<events::CallEnded>().reason, Reason::Left);
    EXPECT_EQ(ada.expect<events::CallEnded>().reason, Reason::Ended);
    EXPECT_FALSE(views::call(ada));
    EXPECT_EQ(operations::leave_call(ada).wait().error(), MessengerError::NoCall);
    EXPECT_THAT(calls_of(ada), ElementsAre("Video call"));
    EXPECT_THAT(calls_of(ben), IsEmpty());
}

/// What people call themselves in the call doesn't matter.
TEST_F(CallsTest, PeopleBearTheNameThatTheUserGaveThem) {
    ASSERT_TRUE(operations::set_alias(ada, ben.account(), "Benny").wait());
    start_both();
    talk();
    ASSERT_TRUE(eventually([&] { return other_in_call(ada).account == ben.account(); }));
    EXPECT_EQ(other_in_call(ada).name, "Benny");
    auto& calls = *ada->state().calls;
    const auto serial = calls.with([](calls::Table& table) { return table.current->serial; });
    const auto rename = [&] {
        calls::take_report(ada->state(), serial, rtc::call_report::PeerName{other_in_call(ada).peer, "Cleo"});
    };
    asio::post(calls.reports, asio::use_future(rename)).get();
    EXPECT_EQ(other_in_call(ada).name, "Benny");
}

TEST_F(CallsTest, SharedSoundHasAVolumeOfItsOwn) {
    start_both();
    talk();
    ASSERT_TRUE(operations::share_sound(ada).wait());
    EXPECT_TRUE(views::call(ada)->sound);
    ASSERT_TRUE(eventually([&] { return other_in_call(ben).sound; }));
    EXPECT_EQ(other_in_call(ben).sound_app, "Test tone");
    ASSERT_TRUE(operations::set_microphone(ada, false).wait());
    ASSERT_TRUE(eventually([&] { return !other_in_call(ben).mic && hears(ben, 1); })); // only the tone
    ASSERT_TRUE(operations::set_sound_volume(ben, other_in_call(ben).peer, 7).wait());
    EXPECT_EQ(other_in_call(ben).sound_volume, 1);
    ASSERT_TRUE(operations::stop_sharing_sound(ada).wait());
    EXPECT_TRUE(eventually([&] { return !other_in_call(ben).sound && !hears(ben, 1); }));
}

TEST_F(CallsTest, RememberHowLoudSomebodyIsToBe) {
    start_both();
    talk();
    ASSERT_TRUE(eventually([&] { return other_in_call(ben).account.has_value(); }));
    EXPECT_EQ(operations::set_volume(ben, "nobody", 1).wait().error(), MessengerError::NoCall);
    ASSERT_TRUE(operations::set_volume(ben, other_in_call(ben).peer, 0.5).wait());
    ASSERT_TRUE(operations::leave_call(ada).wait());
    ASSERT_TRUE(eventually([&] { return !views::call(ben); }));
    talk();
    EXPECT_TRUE(eventually([&] { return other_in_call(ben).volume == 0.5; }));
    ASSERT_TRUE(operations::set_volume(ben, other_in_call(ben).peer, 1.003F).wait());
    EXPECT_THAT(ben.find<std::string>("SELECT CAST(value AS TEXT) FROM meta WHERE key = 'call_volumes'"),
                ElementsAre("{}"));
}

/// What an unanswered call leaves behind on both sides.
TEST_F(CallsTest, UnansweredCallsTellBothSidesWhyTheyEnded) {
    start_both();
    struct Case {
        const char* what;
        std::function<void(const std::string& call)> act;
        Reason ada_hears;
        Reason ben_hears;
        bool is_missed;
    };
    const std::vector<Case> cases{
        {"declined", [&](auto& call) { EXPECT_TRUE(operations::decline_call(ben, call).wait()); },
         Reason::Declined, Reason::Declined, false},
        {"given up", [&](auto&) { EXPECT_TRUE(operations::leave_call(ada).wait()); }, Reason::Left,
         Reason::Withdrawn, true},
        {"unanswered", [](auto&) {}, Reason::NoAnswer, Reason::Withdrawn, true},
    };
    int missed = 0;
    for (const auto& test : cases) {
        SCOPED_TRACE(test.what);
        ada->state().calls->patience.for_answer = test.ada_hears == Reason::NoAnswer ? 1ms : 60s;
        const auto call = ring();
        test.act(call);
        EXPECT_EQ(ada.expect<events::CallEnded>().reason, test.ada_hears);
        EXPECT_EQ(ben.expect<events::CallEnded>().reason, test.ben_hears);
        if (test.is_missed) {
            const auto event = ben.expect<events::MissedCall>();
            EXPECT_EQ(event.call, call);
            EXPECT_FALSE(event.busy);
            ++missed;
        }
        EXPECT_EQ(calls_of(ben), std::vector<std::string>(missed, "Missed voice call"));
        EXPECT_EQ(operations::answer_call(ben, call).wait().error(), MessengerError::NoCall);
    }
    EXPECT_THAT(ben.find<int>("SELECT unread FROM conversation"), ElementsAre(missed));
}

TEST_F(CallsTest, CallersHearThatThePersonIsBusy) {
    start_both();
    talk();
    User cleo{server->url()};
    introduce(ada, cleo);
    refresh_watch(ada->state());
    start(cleo);
    ASSERT_TRUE(eventually([&] { return cleo->state().presence.is_online(ada.account()); }));
    ASSERT_TRUE(operations::start_call(cleo, cleo->state().direct_conversation(ada.account())).wait());
    const auto end = cleo.expect<events::CallEnded>();
    EXPECT_EQ(end.reason, Reason::Busy);
    const auto ended = views::ended_call(cleo);
    ASSERT_TRUE(ended);
    EXPECT_EQ(ended->id, end.call);
    EXPECT_EQ(ended->conversation, cleo->state().direct_conversation(ada.account()));
    EXPECT_TRUE(ada.expect<events::MissedCall>().busy);
    EXPECT_TRUE(hears(ada, 1) || eventually([&] { return hears(ada, 1); }));
}

TEST_F(CallsTest, WhoCallEachOtherAtOnceMeet) {
    start_both();
    for (int i = 0; i < 6; ++i) {
        SCOPED_TRACE(i);
        auto first = operations::start_call(i % 2 ? ada : ben, chat, operations::CallRoad::Direct);
        auto second = operations::start_call(i % 2 ? ben : ada, chat, operations::CallRoad::Direct);
        ASSERT_TRUE(std::move(first).wait());
        ASSERT_TRUE(std::move(second).wait());
        ASSERT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
        EXPECT_EQ(views::call(ada)->id, views::call(ben)->id);
        ASSERT_TRUE(operations::leave_call(ada).wait());
        ASSERT_TRUE(eventually([&] { return !views::call(ben); }));
    }
    ring();
    ASSERT_TRUE(operations::start_call(ben, chat, operations::CallRoad::Direct).wait());
    EXPECT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
    EXPECT_FALSE(views::ringing_call(ben));
    for (const User* user : {&ada, &ben})
        EXPECT_THAT(calls_of(*user), testing::Each("Voice call")); // and no missed call
}

/// Ben calls back at the same moment, and his call takes the place of Ada's.
TEST_F(CallsTest, WhoIsMutedStaysSoInTheCallOfTheOther) {
    start_both();
    ring();
    ASSERT_TRUE(operations::set_microphone(ada, false).wait());
    auto call = Envelope::make(EnvelopeType::Call);
    call.id = "-"; // comes first
    call.conv = chat;
    call.room = Room::generate(false).link();
    send_now(ben->state(), ada.account(), call, "call");
    ASSERT_TRUE(eventually([&] { return views::call(ada) && views::call(ada)->id == call.id; }));
    EXPECT_FALSE(views::call(ada)->mic);
}

/// The caller's program has died, or everybody has gone without a word.
TEST_F(CallsTest, AnsweringACallThatNobodyIsInEndsIt) {
    start_both();
    const auto call = ring();
    ada->state().calls->with([](calls::Table& table) { return std::move(table.current); }).reset();
    ben->state().calls->patience.in_empty_room = 1ms;
    ASSERT_TRUE(operations::answer_call(ben, call).wait());
    EXPECT_EQ(ben.expect<events::CallEnded>().word, "not_found");
}

/// Ben's program was killed during a call, and he calls again.
TEST_F(CallsTest, WhoCallsAnewHasLeftTheCallBefore) {
    start_both();
    const auto first = talk();
    ben->state().calls->with([](calls::Table& table) { return std::move(table.current); }).reset();
    ASSERT_TRUE(operations::start_call(ben, chat, operations::CallRoad::Direct).wait());
    EXPECT_EQ(ada.expect<events::CallEnded>().call, first);
    ASSERT_TRUE(operations::answer_call(ada, ada.expect<events::CallOffered>().call).wait());
    EXPECT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
}

/// Ben's program was killed, and he doesn't return.
TEST_F(CallsTest, EndsAWhileAfterTheOtherOneHasGone) {
    start_both();
    talk();
    ada->state().calls->patience.deserted = 1ms;
    ben->state().calls->with([](calls::Table& table) { return std::move(table.current); }).reset();
    EXPECT_EQ(ada.expect<events::CallEnded>().reason, Reason::Ended);

    // The time while her PC was asleep counts as waiting.
    talk();
    ada->state().calls->patience = {.alone = 1ms, .deserted = 1h};
    ada->state().calls->with([](calls::Table& table) { table.current->slept -= 2h; });
    ben->state().calls->with([](calls::Table& table) { return std::move(table.current); }).reset();
    EXPECT_EQ(ada.expect<events::CallEnded>().reason, Reason::Ended);
}

/// A stranger who knows the id of a call must not be able to end it.
TEST_F(CallsTest, StrangersCantEndACall) {
    start_both();
    const auto call = ring();
    User eve{server->url()};
    introduce(ada, eve);
    refresh_watch(ada->state());
    start(eve);
    ASSERT_TRUE(eventually([&] { return eve->state().presence.is_online(ada.account()); }));
    auto end = Envelope::make(EnvelopeType::CallEnd);
    end.conv = chat;
    end.target = call;
    send_now(eve->state(), ada.account(), end);
    operations::send_text(eve, eve->state().direct_conversation(ada.account()), {.text = "Ha"});
    ASSERT_TRUE(
        eventually([&] { return !ada.find<int>("SELECT 1 FROM message WHERE text = 'Ha'").empty(); }));
    ASSERT_TRUE(operations::answer_call(ben, call).wait());
    EXPECT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
}

TEST_F(CallsTest, GoOnWithSomebodyWhoJoinedByLink) {
    start_both();
    talk();
    ada->state().calls->patience.alone = 1ms;
    User cleo{server->url()};
    start(cleo);
    ASSERT_TRUE(operations::join_link_call(cleo, views::call(ada)->link).wait());
    ASSERT_TRUE(eventually([&] { return hears(ada, 2) && hears(cleo, 2); }));
    ASSERT_TRUE(operations::leave_call(ben).wait());
    ASSERT_TRUE(eventually([&] { return hears(ada, 1) && views::call(ada)->members.size() == 1; }));
    ASSERT_TRUE(operations::leave_call(cleo).wait());
    EXPECT_EQ(ada.expect<events::CallEnded>().reason, Reason::Ended);
}

/// The caller gives up while the other person's devices are starting.
TEST_F(CallsTest, WhoAnswersTooLateIsNotAlone) {
    start_both();
    for (int i = 0; i < 20; ++i) {
        const auto call = ring();
        auto answered = operations::answer_call(ben, call);
        ASSERT_TRUE(operations::leave_call(ada).wait());
        std::ignore = std::move(answered).wait();
        ASSERT_TRUE(eventually([&] { return !views::call(ben) && !views::ringing_call(ben); }));
    }
}

TEST_F(CallsTest, RingOnForWhoHadNoSpeaker) {
    start_both();
    const auto call = ring();
    use_test_tone(0);
    use_no_sound_server();
    EXPECT_EQ(operations::answer_call(ben, call).wait().error(),
              MessengerError(MessengerError::Failed, "webrtc: no audio device"));
    use_test_tone(440);
    EXPECT_EQ(ben.expect<events::CallOffered>().call, call);
    ASSERT_TRUE(operations::answer_call(ben, call).wait());
    EXPECT_TRUE(eventually([&] { return hears(ada, 1) && hears(ben, 1); }));
}

TEST_F(CallsTest, LeaveNothingInTheChatIfTheyCantStart) {
    start_both();
    use_test_tone(0);
    use_no_sound_server();
    EXPECT_FALSE(operations::start_call(ada, chat).wait());
    EXPECT_FALSE(views::call(ada));
    EXPECT_FALSE(views::chat_entry(ada, chat)->preview);
    use_test_tone(440);
    ASSERT_TRUE(operations::start_call(ada, chat).wait());
    EXPECT_EQ(views::chat_entry(ada, chat)->preview, "Voice call");
}

TEST_F(CallsTest, QuittingTheProgramEndsIt) {
    start_both();
    talk();
    ben.close();
    EXPECT_EQ(ada.expect<events::CallEnded>().reason, Reason::Ended);
}

TEST_F(CallsTest, HangingUpAtOnceLeavesNothing) {
    start_both();
    ring(); // after this call, the library has started its threads
    ASSERT_TRUE(operations::leave_call(ada).wait());
    ASSERT_TRUE(eventually([&] { return server->hooks().open_rooms() == 0; }));
    const auto threads = [] {
        const std::filesystem::directory_iterator all("/proc/self/task");
        return std::distance(begin(all), end(all));
    };
    const auto before = threads();
    for (int i = 0; i < 50; ++i) {
        auto started = operations::start_call(ada, chat);
        if (i % 2 == 0) {
            ASSERT_TRUE(std::move(started).wait());
            std::ignore = operations::leave_call(ada).wait();
        } else {
            std::ignore = operations::leave_call(ada).wait();
            if (std::move(started).wait())
                std::ignore = operations::leave_call(ada).wait();
        }
        ASSERT_FALSE(views::call(ada));
    }
    EXPECT_TRUE(eventually([&] { return server->hooks().open_rooms() == 0 && threads() <= before; }));
}

TEST_F(CallsTest, GoOnWhenTheServerIsGoneForAWhile) {
    start_both();
    const auto call = talk();
    const auto port = server->port();
    const auto both_hear = [&] { return hears(ada, 1) && hears(ben, 1); };
    server.reset();
    std::this_thread::sleep_for(2s);
    ASSERT_TRUE(eventually(both_hear));
    server = Server::start({.data = folder.path(), .port = port}).value();
    ASSERT_TRUE(eventually([&] { return server->hooks().open_rooms() == 1 && both_hear(); }));
    EXPECT_EQ(views::call(ada)->id, call);
}

} // namespace
} // namespace velmo
