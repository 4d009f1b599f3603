#include "core/ids.h"
#include "messenger/calls/channels.h"
#include "messenger/calls/group_calls.h"
#include "messenger/calls/ringing.h"
#include "messenger/contacts.h"
#include "messenger/files.h"
#include "messenger/tests/call_test.h"
#include "messenger/tests/group_test.h"
#include "messenger/transfers/transfers.h"

#include <fmt/ranges.h>

#include <fstream>

namespace velmo {
namespace {

using Reason = events::CallEnded::Reason;

struct GroupCallsTest : GroupTest {
    const TestDevices devices;

    /// Whether exactly these people come to hear each other. On a busy machine this may not happen for all at
    /// once.
    bool talk(const std::vector<User*>& users) {
        std::set<std::pair<const User*, std::string>> heard;
        const auto hears_all = [&](const User* user) {
            const auto call = views::call(*user);
            if (!call)
                return false;
            for (const auto& member : call->members)
                if (member.level > 0.5)
                    heard.emplace(user, member.peer);
            return call->members.size() == users.size() - 1 &&
                   std::ranges::all_of(call->members, [&](const CallMember& member) {
                       return heard.contains({user, member.peer});
                   });
        };
        const bool all = comes_over_links(*server, {users.begin(), users.end()}, [&] {
            return std::ranges::count_if(users, hears_all) == std::ssize(users);
        });
        for (const auto* user : users)
            if (!all && !hears_all(user))
                ADD_FAILURE() << user->account() << " is with "
                              << (views::call(*user) ? views::call(*user)->members.size() : 0) << " others";
        return all;
    }
    static std::string room_of(const User& user) {
        return user->state().calls->with(
            [](calls::Table& table) { return table.current ? table.current->room.id : std::string(); });
    }
    void meet_all() {
        for (const auto& [user, name] : people)
            ASSERT_TRUE(eventually([&] { return user->messenger().state().presence.online().size() == 3; }));
    }
};

TEST_F(GroupCallsTest, FourMeetAndAFifthDoesNot) {
    User eve{server->url()};
    introduce(ada, eve);
    start_all();
    start(eve);
    const auto group = form_group({&ben, &cleo, &dan, &eve});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    for (auto* user : {&ben, &cleo, &dan})
        ASSERT_TRUE(operations::answer_call(*user, user->expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(operations::decline_call(eve, eve.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(talk({&ada, &ben, &cleo, &dan}));

    // People who declined or came late find the call in the chat.
    ASSERT_EQ(views::group_calls(eve).at(0).conversation, group);
    ASSERT_TRUE(operations::join_call(eve, group).wait());
    const auto refusal =
        eve.expect<events::CallEnded>([](auto& event) { return event.reason == Reason::Refused; });
    EXPECT_EQ(refusal.word, "full");

    // The call goes on after the person who started it has left.
    ASSERT_TRUE(operations::leave_call(ada).wait());
    EXPECT_TRUE(talk({&ben, &cleo, &dan}));
    ASSERT_TRUE(operations::leave_call(ben).wait());
    ASSERT_TRUE(operations::leave_call(cleo).wait());
    EXPECT_EQ(dan.expect<events::CallEnded>().reason, Reason::Ended);
    EXPECT_TRUE(eventually([&] { return views::group_calls(eve).empty(); }));
}

TEST_F(GroupCallsTest, RingsUntilEverybodyHasDeclined) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    ASSERT_TRUE(operations::decline_call(ben, ben.expect<events::CallOffered>().call).wait());
    const auto call = cleo.expect<events::CallOffered>().call;
    EXPECT_TRUE(views::ringing_call(cleo)); // another member can't stop it
    EXPECT_TRUE(views::call(ada));
    ASSERT_TRUE(operations::decline_call(cleo, call).wait());
    EXPECT_EQ(ada.expect<events::CallEnded>().reason, Reason::Declined);
}

TEST_F(GroupCallsTest, WhoJoinsOneIsBusyForWhoeverRings) {
    introduce(ben, dan);
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    ASSERT_TRUE(operations::decline_call(ben, ben.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(eventually([&] { return dan->state().presence.is_online(ben.account()); }));
    ASSERT_TRUE(operations::start_call(dan, dan->state().direct_conversation(ben.account())).wait());
    ben.expect<events::CallOffered>();
    ASSERT_TRUE(operations::join_call(ben, group).wait());
    EXPECT_FALSE(views::ringing_call(ben));
    EXPECT_EQ(dan.expect<events::CallEnded>().reason, Reason::Busy);
}

TEST_F(GroupCallsTest, AllWhoEnterAVoiceChannelMeetInOneRoom) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    meet_all();
    EXPECT_EQ(operations::join_voice_channel(ada, "g:elsewhere").wait().error(),
              MessengerError::UnknownConversation);
    ASSERT_TRUE(operations::set_microphone(ada, true).wait().error() == MessengerError::NoCall);

    // They all join at the same moment, before hearing anything about each other.
    std::vector<Operation<>> entering;
    for (auto* user : {&ada, &ben, &cleo})
        entering.push_back(operations::join_voice_channel(*user, group));
    for (auto& operation : entering)
        ASSERT_TRUE(std::move(operation).wait());
    ASSERT_TRUE(talk({&ada, &ben, &cleo}));
    EXPECT_EQ(room_of(ada), room_of(ben));
    EXPECT_EQ(room_of(ada), room_of(cleo));
    EXPECT_EQ(views::call(ada)->voice_channel, group);
    EXPECT_EQ(views::current_voice_channel(ben), group);
    EXPECT_EQ(views::voice_channel(dan, group).members.size(), 3);

    // One person disappears without notice and another leaves: nobody should be left talking to themselves.
    cleo.close();
    ASSERT_TRUE(talk({&ada, &ben}));
    ASSERT_TRUE(operations::leave_voice_channel(ben).wait());
    ben.expect<events::CallEnded>([](auto& event) { return event.reason == Reason::Left; });
    EXPECT_TRUE(eventually(
        [&] { return !views::call(ada) && views::voice_channel(dan, group).members.size() == 1; }));
    EXPECT_TRUE(views::voice_channel(ada, group).joined);

    // Somebody who is muted stays muted when others join.
    ASSERT_TRUE(operations::set_microphone(ada, false).wait());
    ASSERT_TRUE(operations::join_voice_channel(dan, group).wait());
    ASSERT_TRUE(comes_over_links(*server, {&ada, &dan}, [&] { return hears(ada, 1); }));
    EXPECT_FALSE(views::call(ada)->mic);

    // Another call takes precedence.
    ASSERT_TRUE(operations::start_call(dan, dan->state().direct_conversation(ada.account())).wait());
    EXPECT_FALSE(views::current_voice_channel(dan));
}

TEST_F(GroupCallsTest, WhoLeavesAGroupLeavesItsVoiceChannel) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    meet_all();
    for (auto* user : {&ben, &cleo})
        ASSERT_TRUE(operations::join_voice_channel(*user, group).wait());
    ASSERT_TRUE(talk({&ben, &cleo}));
    ASSERT_TRUE(operations::leave_group(ben, group).wait());
    EXPECT_FALSE(views::current_voice_channel(ben));
    EXPECT_FALSE(views::call(ben));
    EXPECT_TRUE(eventually([&] { return views::voice_channel(ada, group).members.size() == 1; }));
}

TEST_F(GroupCallsTest, WhoIsntInAGroupAnyMoreLeavesItsCall) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    for (auto* user : {&ben, &cleo, &dan})
        ASSERT_TRUE(operations::answer_call(*user, user->expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(talk({&ada, &ben, &cleo, &dan}));
    ASSERT_TRUE(operations::remove_member(ada, group, cleo.account()).wait());
    ASSERT_TRUE(operations::leave_group(dan, group).wait());
    for (const auto* user : {&cleo, &dan})
        EXPECT_TRUE(eventually([&] { return !views::call(*user) && views::group_calls(*user).empty(); }));
    EXPECT_TRUE(talk({&ada, &ben}));
}

/// Their program may stay in the room that they know.
TEST_F(GroupCallsTest, WhoWasRemovedDoesntKnowWhereTheOthersTalk) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    meet_all();
    for (auto* user : {&ada, &ben, &cleo})
        ASSERT_TRUE(operations::join_voice_channel(*user, group).wait());
    ASSERT_TRUE(talk({&ada, &ben, &cleo}));
    const auto known = room_of(cleo);
    ASSERT_TRUE(operations::remove_member(ada, group, cleo.account()).wait());
    ASSERT_TRUE(eventually([&] { return room_of(ada) != known && room_of(ben) != known; }));
    EXPECT_TRUE(talk({&ada, &ben}));
    EXPECT_NE(room_of(ada), known);
    EXPECT_THAT(views::voice_channel(ada, group).members, testing::ElementsAre(ben.account()));
}

TEST_F(GroupCallsTest, OfFiveWhoEnterAVoiceChannelAtOnceOneIsLeftOut) {
    User eve{server->url()};
    introduce(ada, eve);
    start_all();
    start(eve);
    const std::vector<User*> everybody{&ada, &ben, &cleo, &dan, &eve};
    const auto group = form_group({&ben, &cleo, &dan, &eve});
    for (const auto* user : everybody)
        ASSERT_TRUE(eventually([&] { return (*user)->state().presence.online().size() == 4; }));
    std::vector<Operation<>> entering;
    entering.reserve(everybody.size());
    for (auto* user : everybody)
        entering.push_back(operations::join_voice_channel(*user, group));
    int refused = 0; // Latecomers are told immediately that the channel is full.
    for (auto& operation : entering)
        if (const auto entered = std::move(operation).wait(); !entered) {
            ASSERT_EQ(entered.error(), MessengerError::TooMany);
            ++refused;
        }
    ASSERT_LE(refused, 1);
    const auto knows_who_is_in = [&](const User* user) {
        const auto channel = views::voice_channel(*user, group);
        const auto call = views::call(*user);
        return channel.joined ? channel.members.size() == 3 && call
                              : channel.members.size() == 4 && channel.full && !call;
    };
    EXPECT_TRUE(eventually([&] { return std::ranges::all_of(everybody, knows_who_is_in); }));
}

/// Whatever the user does while their devices are starting must still take effect.
TEST_F(GroupCallsTest, NobodyIsLeftInAVoiceChannelOrLiveWhoDidntWantIt) {
    start_all();
    const auto group = form_group({&ben});
    ASSERT_TRUE(eventually([&] { return ben->state().presence.is_online(ada.account()); }));
    ASSERT_TRUE(operations::join_voice_channel(ben, group).wait());
    ASSERT_TRUE(eventually([&] { return views::voice_channel(ada, group).members.size() == 1; }));
    for (int i = 0; i < 20; ++i) {
        auto joined = operations::join_voice_channel(ada, group);
        while (!views::current_voice_channel(ada))
            std::this_thread::yield();
        if (i % 2 == 0) {
            ASSERT_TRUE(operations::set_microphone(ada, false).wait());
            ASSERT_TRUE(std::move(joined).wait());
            EXPECT_TRUE(eventually([&] { // they may still be on their way to another room
                const auto call = views::call(ada);
                return !call || !call->mic;
            }));
            ASSERT_TRUE(operations::leave_call(ada).wait());
        } else {
            ASSERT_TRUE(operations::leave_call(ada).wait());
            ASSERT_TRUE(std::move(joined).wait());
        }
        ASSERT_TRUE(eventually([&] { return !views::call(ada); }));
    }
}

TEST_F(GroupCallsTest, WhoRestartsIsOfferedTheCall) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    ASSERT_TRUE(operations::start_call(ben, group).wait());
    for (auto* user : {&ada, &cleo})
        ASSERT_TRUE(operations::answer_call(*user, user->expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(talk({&ada, &ben, &cleo}));
    for (auto* user : {&cleo, &ben}) { // Ben has begun it
        (*user)->state().net.stop();   // their program dies: nobody hears that they leave
        user->close();
        user->open();
        (*user)->state().calls->patience.at_once = {};
        start(*user);
        ASSERT_TRUE(eventually([&] { return views::group_calls(*user).size() == 1; }));
        EXPECT_EQ(views::group_calls(*user).front().caller, ben.account());
        EXPECT_FALSE(views::ringing_call(*user));
        ASSERT_TRUE(operations::join_call(*user, group).wait());
        ASSERT_TRUE(talk({&ada, &ben, &cleo}));
    }
    // Once everybody has left, the call isn't offered to anybody any more.
    for (auto* user : {&ada, &cleo})
        ASSERT_TRUE(operations::leave_call(*user).wait());
    for (auto* user : {&ada, &ben, &cleo, &dan})
        EXPECT_TRUE(eventually([&] { return views::group_calls(*user).empty(); }));
}

TEST_F(GroupCallsTest, WhoIsAddedToAGroupIsOfferedItsCall) {
    introduce(ben, dan);
    start_all();
    ASSERT_TRUE(eventually([&] { return ben->state().presence.is_online(dan.account()); }));
    const auto group = form_group({&ben});
    for (const auto& [beginner, newcomer] : {std::pair(&ada, &cleo), std::pair(&ben, &dan)}) {
        const auto is_offered = [&] {
            const auto offered = views::group_calls(*newcomer);
            return offered.size() == 1 && offered.front().caller == beginner->account();
        };
        (*newcomer)->state().calls->patience.at_once = {};
        ASSERT_TRUE(operations::start_call(*beginner, group).wait());
        ASSERT_TRUE(operations::add_members(ada, group, {newcomer->account()}).wait());
        EXPECT_TRUE(eventually(is_offered));
        newcomer->close();
        newcomer->open();
        (*newcomer)->state().calls->patience.at_once = {};
        start(*newcomer);
        EXPECT_TRUE(eventually(is_offered));
        EXPECT_FALSE(views::ringing_call(*newcomer));
        ASSERT_TRUE(operations::leave_call(*beginner).wait());
        EXPECT_TRUE(eventually([&] { return views::group_calls(*newcomer).empty(); }));
    }
}

TEST_F(GroupCallsTest, WhoRingsAGroupInACallIsOfferedThatOne) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    const auto call = cleo.expect<events::CallOffered>().call;
    ASSERT_TRUE(operations::decline_call(cleo, call).wait());
    ASSERT_TRUE(operations::answer_call(ben, ben.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(eventually([&] { return other_in_call(ada).account && other_in_call(ben).account; }));
    cleo->state().calls->with(
        [](calls::Table& table) { table.of_groups.clear(); }); // as if she didn't know about the call
    cleo->state().calls->patience.at_once = {};

    ASSERT_TRUE(operations::start_call(cleo, group).wait());
    EXPECT_EQ(cleo.expect<events::CallEnded>([&](auto& end) { return end.call != call; }).reason,
              Reason::Busy);
    EXPECT_TRUE(eventually([&] {
        const auto offered = views::group_calls(cleo);
        return !offered.empty() && offered.front().id == call && offered.front().caller == ada.account();
    }));
    for (const auto* user : {&ada, &ben}) // who have missed nothing
        EXPECT_EQ(views::chat_entry(*user, group)->unread, 0);
}

TEST_F(GroupCallsTest, WhoJoinsLateIsntLuredIntoAnotherOne) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    const auto call = cleo.expect<events::CallOffered>().call;
    ASSERT_TRUE(operations::answer_call(cleo, call).wait());
    ASSERT_TRUE(eventually([&] { return views::call(cleo)->connected_at.has_value(); }));
    cleo->state().calls->patience.at_once = std::chrono::milliseconds(1);
    const calls::Offer other{.id = "0", // sorts first
                             .conversation = group,
                             .caller = ben.account(),
                             .room = Room::generate(false),
                             .since = views::call(cleo)->started_at};
    calls::take_offer(cleo->state(), other);
    EXPECT_EQ(views::group_calls(cleo).at(0).id, call);
}

/// Whoever has just come online is also told about calls that are ringing already. All this can arrive in any
/// order.
TEST_F(GroupCallsTest, WhoHearsOfTwoThatBeganAtOnceIsRungForTheOneThatGoesOn) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    auto& state = cleo->state();
    state.calls->patience.at_once = std::chrono::seconds(2);
    const auto offer = [&](std::string id, const User& caller) {
        return calls::Offer{.id = std::move(id),
                            .conversation = group,
                            .caller = caller.account(),
                            .room = Room::generate(false),
                            .since = now_ms()};
    };
    const auto first = offer("1", ada), second = offer("2", ben);
    const std::array<std::function<void()>, 4> news{
        [&] { calls::take_offer(state, first); }, [&] { calls::take_running(state, first); },
        [&] { calls::take_offer(state, second); }, [&] { calls::take_running(state, second); }};
    const auto expect_first = [&](const std::string& when) {
        ASSERT_TRUE(views::ringing_call(cleo)) << when;
        EXPECT_EQ(views::ringing_call(cleo)->id, first.id) << when;
        ASSERT_EQ(views::group_calls(cleo).size(), 1) << when;
        EXPECT_EQ(views::group_calls(cleo).front().id, first.id) << when;
    };
    std::array order{0, 1, 2, 3};
    do {
        state.calls->with([](calls::Table& table) {
            table.ringing.reset();
            table.of_groups.clear();
        });
        for (const auto which : order)
            news[which]();
        expect_first(fmt::format("{}", fmt::join(order, " ")));
    } while (std::ranges::next_permutation(order).found);
    std::this_thread::sleep_for(state.calls->patience.at_once);
    expect_first("later");
}

TEST_F(GroupCallsTest, WhoStartedOneAndLeftItGetsBackIn) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    const auto call = views::call(ada)->id;
    for (auto* user : {&ben, &cleo})
        ASSERT_TRUE(operations::answer_call(*user, user->expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(talk({&ada, &ben, &cleo}));
    for (auto* user : {&ada, &ben, &ada}) {
        ASSERT_TRUE(operations::leave_call(*user).wait());
        ASSERT_EQ(views::group_calls(*user).size(), 1);
        EXPECT_EQ(views::group_calls(*user).front().caller, ada.account());
        ASSERT_TRUE(operations::join_call(*user, group).wait());
        EXPECT_EQ(views::call(*user)->id, call);
        ASSERT_TRUE(talk({&ada, &ben, &cleo}));
    }

    // If she stays out, she is offered the call for as long as the others are in it.
    ASSERT_TRUE(operations::leave_call(ada).wait());
    std::this_thread::sleep_for(std::chrono::milliseconds(500));
    EXPECT_EQ(views::group_calls(ada).size(), 1);
    ASSERT_TRUE(operations::leave_call(ben).wait());
    EXPECT_TRUE(eventually([&] { return !views::call(cleo) && views::group_calls(ada).empty(); }));
}

TEST_F(GroupCallsTest, WhoStartedOneAndCameBackIsntLeftAloneInIt) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    const auto call = views::call(ada)->id;
    for (auto* user : {&ben, &cleo})
        ASSERT_TRUE(operations::answer_call(*user, user->expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(talk({&ada, &ben, &cleo}));
    ASSERT_TRUE(operations::leave_call(ada).wait());
    ASSERT_TRUE(operations::join_call(ada, group).wait());
    EXPECT_EQ(views::call(ada)->id, call);
    ASSERT_TRUE(talk({&ada, &ben, &cleo}));

    for (auto* user : {&ben, &cleo})
        ASSERT_TRUE(operations::leave_call(*user).wait());
    EXPECT_TRUE(eventually([&] {
        return !views::call(ada) && std::ranges::all_of(std::array{&ada, &ben, &cleo}, [](const User* user) {
            return views::group_calls(*user).empty();
        });
    }));
}

/// Nobody can say that the call is over.
TEST_F(GroupCallsTest, ACallWhoseProgramsHaveAllDiedIsNoLongerOffered) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    cleo->state().calls->patience.in_empty_room = std::chrono::milliseconds(100);
    cleo->state().calls->patience.between_looks = std::chrono::milliseconds(100);
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    ASSERT_TRUE(operations::answer_call(ben, ben.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(operations::decline_call(cleo, cleo.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(talk({&ada, &ben}));
    EXPECT_EQ(views::group_calls(cleo).size(), 1);
    EXPECT_EQ(views::call(ada)->members.size(), 1); // she looks, but isn't in it
    for (auto* user : {&ada, &ben}) {
        (*user)->state().net.stop();
        user->close();
    }
    EXPECT_TRUE(eventually([&] { return views::group_calls(cleo).empty(); }));
}

TEST_F(GroupCallsTest, WhoFindsTheRoomEmptyEndsTheCallForTheOthers) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    const auto call = cleo.expect<events::CallOffered>().call;
    ASSERT_TRUE(operations::decline_call(ben, ben.expect<events::CallOffered>().call).wait());
    ada->state().net.stop(); // her program dies: nobody hears that she leaves
    ada.close();
    ASSERT_EQ(views::group_calls(ben).size(), 1);
    cleo->state().calls->patience.in_empty_room = std::chrono::seconds(1);
    ASSERT_TRUE(operations::answer_call(cleo, call).wait());
    EXPECT_TRUE(eventually([&] { return views::group_calls(ben).empty(); }));
}

TEST_F(GroupCallsTest, WhoAnswersGetsInWhateverOthersDo) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    const auto call = ben.expect<events::CallOffered>().call;
    cleo.expect<events::CallOffered>();
    auto answered = operations::answer_call(ben, call);
    ASSERT_TRUE(operations::decline_call(cleo, call).wait());
    ASSERT_TRUE(std::move(answered).wait());
    ASSERT_TRUE(talk({&ada, &ben}));

    // Somebody who hangs up before being connected doesn't know whether anybody is there.
    ASSERT_TRUE(operations::join_call(cleo, group).wait());
    ASSERT_TRUE(operations::leave_call(cleo).wait());
    EXPECT_EQ(views::group_calls(cleo).size(), 1);
}

/// Files of people who share only a group are saved, too, and the user can turn that off for each of them.
TEST_F(GroupCallsTest, FilesOfMembersAreSavedUnlessTheUserSaysNo) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ben->state().transfers.set_downloads_folder(folder.path() / "downloads");
    ASSERT_TRUE(operations::start_call(cleo, group).wait());
    ASSERT_TRUE(operations::answer_call(ben, ben.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(eventually([&] { return other_in_call(ben).account && other_in_call(cleo).account; }));
    const auto file = folder.path() / "notes.txt";
    std::ofstream(file) << "content";
    const auto received = [&](std::size_t count) {
        EXPECT_TRUE(operations::send_call_file(cleo, file).wait());
        EXPECT_TRUE(eventually([&] {
            const auto files = views::call_files(ben);
            return files.size() == count && files.back().complete;
        }));
    };

    EXPECT_TRUE(views::saves_files_of(ben, cleo.account()));
    received(1);
    EXPECT_TRUE(eventually([&] { return views::call_files(ben).front().saved_as.has_value(); }));

    ASSERT_TRUE(operations::set_saves_files_of(ben, cleo.account(), false).wait());
    EXPECT_FALSE(views::saves_files_of(ben, cleo.account()));
    received(2);
    ASSERT_TRUE(operations::save_call_file(ben, views::call_files(ben).back().id, folder.path()).wait());
    EXPECT_EQ(views::call_files(ben).back().saved_as->parent_path(), folder.path());
}

/// What people find when they come online after they were called.
TEST_F(GroupCallsTest, WhoComesOnlineFindsTheCallOrAMissedOne) {
    start(ada);
    const auto chat = ada->state().direct_conversation(dan.account());
    const auto call_dan = [&] {
        EXPECT_TRUE(eventually([&] { return ada->limits().has_value(); }));
        const auto kept = ada->limits()->offline_today;
        EXPECT_TRUE(operations::start_call(ada, chat).wait());
        EXPECT_TRUE(eventually([&] { return ada->limits()->offline_today > kept; }));
    };
    const auto missed = [&] {
        return dan.find<std::int64_t>("SELECT ts FROM message WHERE text = 'Missed voice call'");
    };
    call_dan();
    ada.close(); // she gives up
    const auto came = now_ms();
    start(dan);
    ASSERT_TRUE(eventually([&] { return missed().size() == 1; }));
    EXPECT_LE(missed().front(), came);
    EXPECT_FALSE(views::ringing_call(dan));

    ada.open();
    start(ada);
    dan.close();
    call_dan();
    dan.open();
    dan->state().calls->patience.ringing = std::chrono::milliseconds(1); // he comes too late
    start(dan);
    ASSERT_TRUE(eventually([&] { return missed().size() == 2; }));
    EXPECT_FALSE(views::ringing_call(dan));

    dan.close();
    ASSERT_TRUE(operations::leave_call(ada).wait());
    call_dan();
    dan.open();
    start(dan);
    ASSERT_TRUE(operations::answer_call(dan, dan.expect<events::CallOffered>().call).wait());
    EXPECT_TRUE(talk({&ada, &dan}));
}

/// The call would still be ringing, but the others have already talked and left.
TEST_F(GroupCallsTest, WhoComesOnlineAfterTheEndHasMissedTheCall) {
    start_all();
    const auto group = form_group({&ben, &dan});
    dan.close();
    ASSERT_TRUE(operations::start_call(ada, group).wait());
    ASSERT_TRUE(operations::answer_call(ben, ben.expect<events::CallOffered>().call).wait());
    ASSERT_TRUE(talk({&ada, &ben}));
    ben->state().calls->patience.alone = std::chrono::minutes(1); // he hasn't left yet
    ada.close();
    dan.open();
    start(dan);
    EXPECT_EQ(dan.expect<events::MissedCall>().conversation, group);
    EXPECT_FALSE(views::ringing_call(dan));
    ASSERT_TRUE(eventually([&] { return views::is_online(ben, dan.account()); }));
    const auto text = write(ben, group, "Bye");
    ASSERT_TRUE(eventually([&] { return views::message(dan, text).has_value(); }));
    EXPECT_TRUE(eventually([&] { return views::group_calls(dan).empty(); }));
}

/// Only the age of a room decides.
TEST(VoiceChannel, EverybodyGoesToTheOldestRoom) {
    using namespace calls;
    const auto make = [](std::int64_t since) { return Meeting{Room::generate(false), since}; };
    OwnChannel own{.group = "g:1", .meeting = make(100)};
    const auto first = own.meeting;
    ChannelMembers others;
    EXPECT_FALSE(own.settle(others, 500));
    others["ben"] = {make(200), {}};
    EXPECT_FALSE(own.settle(others, 500)); // the others will move to this room
    others["ben"].meeting = first;
    EXPECT_FALSE(own.settle(others, 500));
    others["cleo"] = {make(50), {}};
    EXPECT_TRUE(own.settle(others, 500));
    EXPECT_EQ(own.meeting.since, 50);
    others.clear();
    EXPECT_TRUE(own.settle(others, 500)); // a new room, since the old one may still be held for others
    EXPECT_EQ(own.meeting.since, 500);
    EXPECT_FALSE(own.settle(others, 600));

    // Somebody keeps announcing older rooms, and the others continue their conversation.
    OwnChannel in_talk{.group = "g:1", .meeting = make(1000)};
    int moves = 0;
    for (int i = 0; i < 50; ++i) {
        others = {{"ben", {in_talk.meeting, {}}}, {"eve", {make(900 - i), {}}}};
        moves += in_talk.settle(others, 2000 + i * 1000);
    }
    EXPECT_EQ(moves, 3);
    EXPECT_TRUE(in_talk.settle(others, 2000 + 6 * 60'000)); // after a while, the user does move to the others

    // Nobody returns to a room that was closed, not even to the oldest that there can be.
    OwnChannel moved{.group = "g:1", .meeting = make(std::numeric_limits<std::int64_t>::min())};
    others = {{"ben", {moved.meeting, {}}}};
    moved.change_room();
    EXPECT_FALSE(moved.settle(others, 3000));

    others.clear();
    const auto crowded = make(10);
    for (const auto* name : {"a", "b", "c"})
        others[name] = {crowded, {}};
    others["d"] = {make(20), {}};
    EXPECT_FALSE(channels::is_full(others));
    others["d"] = {crowded, {}};
    EXPECT_TRUE(channels::is_full(others));
}

} // namespace
} // namespace velmo
