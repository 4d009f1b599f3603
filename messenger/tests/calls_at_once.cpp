#include "messenger/calls/table.h"
#include "messenger/groups.h"
#include "messenger/tests/call_test.h"
#include "messenger/tests/storm.h"
#include "rtc/tests/tunnel.h"

#include <gmock/gmock.h>
#include <set>

/// Members of a group begin and end its calls at the same moment, over lines of different slowness.
///
///     VELMO_STORM_SECONDS=300 VELMO_STORM_SEED=17 build/messenger/messenger-tests
///     --gtest_filter='CallsAtOnce*'
namespace velmo {
namespace {

using namespace std::chrono_literals;

struct CallsAtOnce : testing::Test {
    struct Member {
        explicit Member(const Server& server) : line(server.port()) {}
        Tunnel line;
        User user{fmt::format("ws://127.0.0.1:{}/ws", line.port())};
        std::unique_ptr<Subscription> events = user->subscribe();

        bool is_in(const std::string& call) const {
            const auto now = views::call(user);
            return now && now->id == call;
        }
        bool rings_for(const std::string& call) const {
            const auto ringing = views::ringing_call(user);
            return ringing && ringing->id == call;
        }
        bool is_offered(const std::string& call, const std::string& group) const {
            return std::ranges::any_of(views::group_calls(user), [&](const GroupCall& offered) {
                return offered.id == call && offered.conversation == group;
            });
        }
        bool knows_of_none() const {
            return !views::call(user) && !views::ringing_call(user) && views::group_calls(user).empty();
        }

        /// What has happened since this was last asked, and what is now.
        std::string story() {
            std::string text = user.account();
            const auto add = [&](const char* what, const std::string& call) {
                text += fmt::format(", {} {}", what, call);
            };
            while (const auto event = events->next()) {
                if (const auto* offered = std::get_if<events::CallOffered>(&*event))
                    add("rings", offered->call);
                else if (const auto* started = std::get_if<events::CallStarted>(&*event))
                    add("calls", started->call);
                else if (const auto* connected = std::get_if<events::CallConnected>(&*event))
                    add("talks", connected->call);
                else if (const auto* joined = std::get_if<events::PeerJoined>(&*event))
                    add("+", joined->peer);
                else if (const auto* left = std::get_if<events::PeerLeft>(&*event))
                    add("-", left->peer);
                else if (const auto* end = std::get_if<events::CallEnded>(&*event))
                    add(end->reason == events::CallEnded::Reason::Withdrawn ? "leaves" : "LOSES", end->call);
            }
            if (const auto call = views::call(user))
                add("IS IN", call->id);
            if (const auto ringing = views::ringing_call(user))
                add("HEARS", ringing->id);
            for (const auto& offered : views::group_calls(user))
                add("MAY JOIN", offered.id + " of " + offered.caller);
            return text + "\n";
        }
    };
    std::string story() {
        std::string all;
        for (const auto& member : members)
            all += member->story();
        return all;
    }

    const TestDevices devices;
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    std::vector<std::unique_ptr<Member>> members;

    std::string form_group(int size) {
        for (int i = 0; i < size; ++i)
            members.push_back(std::make_unique<Member>(*server));
        auto& founder = members.front()->user;
        std::vector<AccountId> others;
        for (const auto& member : std::span(members).subspan(1)) {
            introduce(founder, member->user);
            others.push_back(member->user.account());
        }
        for (const auto& member : members) {
            member->user->start();
            auto& patience = member->user->state().calls->patience; // the machine may be busy
            patience.at_once = 30s;
            patience.for_answer = patience.ringing = 10min;
            EXPECT_TRUE(eventually([&] { return member->user->link_state() == LinkState::Online; }));
        }
        auto group = operations::create_group(founder, "Club", others).wait().value();
        for (const auto& member : members)
            EXPECT_TRUE(eventually([&] {
                const auto summary = views::group_summary(member->user.messenger(), group);
                return summary && !summary->invite &&
                       views::group_members(member->user.messenger(), group)->size() == members.size();
            }));
        return group;
    }
};

/// Some answer the first call that they hear of. All of them must end up in a single call, and the other
/// phones ring for that one.
TEST_F(CallsAtOnce, BecomeOne) {
    const auto [seed, seconds] = storm_settings();
    Dice dice(seed);
    const auto group = form_group(3 + dice.below(3));
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    int rounds = 0;
    for (; std::chrono::steady_clock::now() < end && !HasFailure(); ++rounds) {
        SCOPED_TRACE(rounds);
        std::ranges::shuffle(members, std::mt19937(dice.below(1'000'000)));
        const auto callers = std::span(members).first(2 + dice.below(2));
        const auto answerers = members.size() > callers.size() && dice.below(2) == 0
                                   ? std::span(members).subspan(callers.size(), 1)
                                   : std::span<std::unique_ptr<Member>>();
        for (const auto& member : members) {
            member->story();
            member->line.delay(std::chrono::milliseconds(dice.below(3) * dice.below(200)));
        }
        std::vector<std::jthread> acting;
        for (const auto& caller : callers)
            acting.emplace_back([&, pause = dice.below(2) * dice.below(200)] {
                std::this_thread::sleep_for(std::chrono::milliseconds(pause));
                attempt(operations::start_call(caller->user, group));
            });
        for (const auto& member : answerers)
            acting.emplace_back([&] {
                while (!views::call(member->user)) {
                    if (const auto ringing = views::ringing_call(member->user))
                        attempt(operations::answer_call(member->user, ringing->id));
                    std::this_thread::sleep_for(1ms);
                }
            });
        acting.clear();

        const auto joined = std::span(members).first(callers.size() + answerers.size());
        const auto all_have_met = [&] {
            const auto call = views::call(members.front()->user);
            return call && std::ranges::all_of(joined, [&](const auto& member) {
                       const auto own = views::call(member->user);
                       return own && own->id == call->id && own->members.size() == joined.size() - 1;
                   });
        };
        std::vector<const User*> users;
        for (const auto& member : joined)
            users.push_back(&member->user);
        ASSERT_TRUE(comes_over_links(*server, users, all_have_met)) << story();
        const auto call = views::call(members.front()->user)->id;
        for (const auto& member : std::span(members).subspan(joined.size()))
            ASSERT_TRUE(eventually([&] {
                return member->rings_for(call) && member->is_offered(call, group);
            })) << story();

        for (const auto& member : joined)
            attempt(operations::leave_call(member->user));
        for (const auto& member : members)
            ASSERT_TRUE(eventually([&] { return member->knows_of_none(); })) << story();
    }
    std::printf("%d rounds\n", rounds);
}

/// Some leave, others answer late, lines break, and the last ones hang up at the same moment.
TEST_F(CallsAtOnce, AreOfferedForAsLongAsSomebodyIsInThem) {
    const auto [seed, seconds] = storm_settings();
    Dice dice(seed);
    const auto group = form_group(4);
    for (const auto& member : members) {
        auto& patience = member->user->state().calls->patience;
        patience.between_looks = patience.alone = 1s;
        patience.in_empty_room = 5s;
    }
    const auto slow_down = [&] {
        for (const auto& member : members)
            member->line.delay(std::chrono::milliseconds(dice.below(3) * dice.below(200)));
    };
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    int rounds = 0;
    for (; std::chrono::steady_clock::now() < end && !HasFailure(); ++rounds) {
        SCOPED_TRACE(rounds);
        std::ranges::shuffle(members, std::mt19937(dice.below(1'000'000)));
        for (const auto& member : members)
            member->story();
        ASSERT_TRUE(operations::start_call(members.front()->user, group).wait()) << story();
        const auto call = views::call(members.front()->user)->id;
        const auto talking = std::span(members).first(3 + dice.below(2));
        for (const auto& member : talking.subspan(1)) {
            ASSERT_TRUE(eventually([&] { return member->rings_for(call); })) << story();
            ASSERT_TRUE(operations::answer_call(member->user, call).wait()) << story();
        }
        const auto are_together = [&](std::span<std::unique_ptr<Member>> people) {
            return std::ranges::all_of(people, [&](const auto& member) {
                const auto own = views::call(member->user);
                return own && own->members.size() == people.size() - 1;
            });
        };
        ASSERT_TRUE(eventually([&] { return are_together(talking); })) << story();

        // Whoever leaves while others go on can return.
        const auto& leaver = talking[dice.below(int(talking.size()))];
        slow_down();
        ASSERT_TRUE(operations::leave_call(leaver->user).wait());
        ASSERT_TRUE(leaver->is_offered(call, group)) << story();
        if (dice.below(2) == 0) {
            ASSERT_TRUE(operations::join_call(leaver->user, group).wait()) << story();
            ASSERT_TRUE(eventually([&] { return are_together(talking); })) << story();
        }

        std::vector<std::jthread> acting;
        acting.reserve(members.size());
        for (const auto& member : members)
            acting.emplace_back([&, pause = dice.below(2) * dice.below(200), breaks = dice.below(6) == 0] {
                std::this_thread::sleep_for(std::chrono::milliseconds(pause));
                if (breaks)
                    member->line.cut();
                if (!views::call(member->user)) // they come late
                    attempt(operations::join_call(member->user, group));
                attempt(operations::leave_call(member->user));
            });
        acting.clear();
        for (const auto& member : members)
            ASSERT_TRUE(eventually([&] { return member->knows_of_none(); })) << story();
        for (const auto& member : members)
            ASSERT_TRUE(eventually([&] { return member->user->link_state() == LinkState::Online; }));
    }
    std::printf("%d rounds\n", rounds);
}

} // namespace
} // namespace velmo
