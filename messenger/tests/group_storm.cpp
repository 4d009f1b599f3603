#include "core/ids.h"
#include "messenger/contacts.h"
#include "messenger/polls.h"
#include "messenger/tests/group_test.h"
#include "messenger/tests/storm.h"

#include <ranges>

namespace velmo {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;

template <class Entries> auto any_of(const Entries& entries, Dice& dice) {
    return entries.empty() ? std::nullopt : std::optional(dice.one_of(entries));
}

/// Writes messages, and edits, deletes and answers existing ones.
void talk(Messenger& messenger, const std::string& group, Dice& dice) {
    const auto message = any_of(views::message_page(messenger, group, 30).value(), dice);
    const auto what = dice.below(12);
    if (!message || what < 5)
        attempt(operations::send_text(messenger, group, {.text = writing_time()}));
    else if (what == 5)
        attempt(operations::create_poll(messenger, group,
                                        {.question = writing_time(), .options = {"a", "b", "c"}}));
    else if (message->poll && what < 9)
        attempt(operations::vote(messenger, message->id, {dice.below(4)}));
    else if (message->poll && message->mine)
        attempt(operations::end_poll(messenger, message->id));
    else if (message->status == MessageStatus::Failed)
        attempt(operations::retry_message(messenger, message->id));
    else if (message->mine && what < 9)
        attempt(operations::edit_message(messenger, message->id, {.text = "edited " + writing_time()}));
    else if (message->mine)
        attempt(operations::delete_for_everyone(messenger, {message->id}));
    else
        attempt(operations::mark_read(messenger, group));
}

/// Only these people are ever removed.
bool may_be_removed(std::string_view name) { return name == "Dan" || name == "Eve" || name == "Fay"; }

/// Makes changes to the group.
void rule(Messenger& messenger, const std::string& group, Dice& dice) {
    const auto members = views::group_members(messenger, group).value();
    const auto member = any_of(members, dice);
    if (!member)
        return;
    const auto contacts = views::contacts_in_state(messenger, ContactState::Active).value();
    switch (dice.below(6)) {
    case 0:
        return attempt(operations::rename_group(messenger, group, writing_time()));
    case 1: // long enough that nothing disappears before it is compared
        return attempt(operations::set_timer(messenger, group, std::int64_t{86'400} * (1 + dice.below(9))));
    case 2:
        return attempt(operations::set_member_role(messenger, group, member->account, dice.below(2) == 0));
    case 3:
    case 4:
        if (may_be_removed(member->name))
            attempt(operations::remove_member(messenger, group, member->account));
        return;
    default:
        if (const auto contact = any_of(contacts, dice))
            attempt(operations::add_members(messenger, group, {contact->account}));
    }
}

/// Whether somebody writes faster than their messages can be sent. Otherwise a busy computer would need hours
/// to catch up.
bool is_behind(Messenger& messenger) {
    return messenger.state()
        .store->read([](sqlite::Connection& db) { return db.one<bool>("SELECT count(*) > 100 FROM outbox"); })
        .value_or(false);
}

TEST(GroupStormPlayer, DISABLED_TalksForEver) {
    play([](Messenger& messenger, const std::string& group, Dice& dice) {
        if (!is_behind(messenger))
            dice.below(6) == 0 ? rule(messenger, group, dice) : talk(messenger, group, dice);
    });
}

/// Six people who all know each other. All but Fay begin in one group.
struct GroupStormTest : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    User ada{server->url()}, ben{server->url()}, cleo{server->url()}, dan{server->url()}, eve{server->url()},
        fay{server->url()};
    const std::vector<std::pair<User*, std::string>> people{{&ada, "Ada"}, {&ben, "Ben"}, {&cleo, "Cleo"},
                                                            {&dan, "Dan"}, {&eve, "Eve"}, {&fay, "Fay"}};
    std::string group;

    GroupStormTest() {
        server->hooks().set_limit("offline_per_day", 1'000'000);
        for (const auto& [user, name] : people) {
            EXPECT_TRUE(operations::set_name(*user, name).wait());
            for (const auto& [other, other_name] : people)
                if (user < other)
                    introduce(*user, *other);
        }
        for (const auto& [user, own_name] : people)
            for (const auto& [other, name] : people)
                GroupTest::run(*user, "UPDATE contact SET name = ? WHERE account = ?", name,
                               other->account());
        for (const auto& [user, name] : people)
            GroupTest::start(*user);
        group = operations::create_group(ada, "Club",
                                         {ben.account(), cleo.account(), dan.account(), eve.account()})
                    .wait()
                    .value();
        EXPECT_TRUE(eventually([&] { return GroupTest::agree({&ada, &ben, &cleo, &dan, &eve}, group); }));
    }

    /// What the three permanent members wrote: texts, edits, polls and votes.
    std::vector<std::string> said(const User& user) const {
        return user.find<std::string>(R"(
            SELECT id || ' ' || who || ' ' || text || ' ' || coalesce(editedAt, '') || ' ' ||
                   coalesce((SELECT closeId FROM poll WHERE msg = said.id), '') || coalesce(
                       (SELECT group_concat(voter || choices) FROM
                           (SELECT choices, CASE voter WHEN '' THEN ?1 ELSE voter END AS voter
                            FROM pollVote WHERE msg = said.id ORDER BY 2) WHERE voter IN (?2, ?3, ?4)), '') AS line
            FROM (SELECT *, CASE author WHEN '' THEN ?1 ELSE author END AS who FROM message
                  WHERE conv = ?5 AND type <> 'system') said
            WHERE who IN (?2, ?3, ?4) ORDER BY line)",
                                      user.account(), ada.account(), ben.account(), cleo.account(), group);
    }
    /// Everything that still has to be sent, and by whom. Doesn't include late answers: somebody who keeps
    /// making changes without the right to do so only gets one per hour.
    std::vector<std::string> under_way() const {
        std::vector<std::string> all;
        for (const auto& [user, name] : people)
            for (const auto& what : user->find<std::string>(
                     "SELECT 'sends ' || CAST(envelope AS TEXT) FROM outbox UNION ALL "
                     "SELECT 'tells ' || account FROM groupNews WHERE ts IS NOT NULL UNION ALL "
                     "SELECT 'answers in ' || (answerAt - ?1) FROM conversation WHERE answerAt < ?1 + 60000",
                     now_ms()))
                all.push_back(fmt::format("{} {}", name, what));
        return all;
    }
    void calm_down(std::chrono::seconds patience) {
        for (const auto end = std::chrono::steady_clock::now() + patience;
             !(server->hooks().stored().empty() && under_way().empty()) &&
             std::chrono::steady_clock::now() < end;) {
            for (const auto& [user, name] : people)
                for (const auto& message :
                     user->find<std::string>("SELECT id FROM message WHERE status = 'failed'"))
                    attempt(operations::retry_message(*user, message));
            std::this_thread::sleep_for(100ms);
        }
        EXPECT_THAT(under_way(), IsEmpty());
    }
    /// What everybody knows about the group, and when that last changed.
    std::string views_of_all() const {
        std::string all;
        for (const auto& [user, name] : people)
            all +=
                fmt::format("{} {}: {}\n    {}\n", name, user->account(), GroupTest::group_of(*user, group),
                            fmt::join(user->find<std::string>(
                                          "SELECT rosterTs || ', heard of ' || heardTs || ', photo ' || "
                                          "photoId FROM conversation WHERE id = ?",
                                          group),
                                      ""));
        return all;
    }
    /// Where a message is stored, and what happened to it elsewhere.
    std::string whereabouts(const std::string& id) const {
        std::string all = "\n" + id;
        for (const auto& [user, name] : people)
            all += fmt::format(
                "\n    {}: {}", name,
                fmt::join(user->find<std::string>(
                              "SELECT 'has it, ' || status || ' ' || ts || ' by ' || author FROM message "
                              "WHERE id = ?1 "
                              "UNION ALL SELECT 'knows it deleted by ' || author || ' ' || ts FROM tombstone "
                              "WHERE id = ?1 "
                              "UNION ALL SELECT 'keeps it for later' FROM deferred WHERE "
                              "CAST(envelope AS TEXT) ->> 'id' = ?1 "
                              "UNION ALL SELECT 'sends it to ' || \"to\" FROM outbox WHERE msgId = ?1 "
                              "UNION ALL SELECT 'receipt of ' || account || ' ' || state FROM receipt WHERE "
                              "msg = ?1",
                              id),
                          ", "));
        return all;
    }
    std::string whereabouts(const std::vector<std::string>& lines) const {
        std::string all;
        for (const auto& line : lines | std::views::take(10))
            all += "\n" + line + whereabouts(line.substr(0, line.find(' ')));
        return all;
    }
    static std::vector<std::string> differences(const std::vector<std::string>& one,
                                                const std::vector<std::string>& other) {
        std::vector<std::string> differences;
        std::ranges::set_symmetric_difference(one, other, std::back_inserter(differences));
        return differences;
    }

    /// Whether somebody receives everything that was written. After a long storm, that takes as long as more
    /// keeps arriving.
    bool catches_up(const User& user) const {
        for (auto missing = std::numeric_limits<std::size_t>::max();;) {
            if (eventually([&] { return said(user) == said(ada); }))
                return true;
            const auto still_missing = differences(said(ada), said(user)).size();
            if (still_missing >= std::exchange(missing, still_missing))
                return false;
        }
    }
};

TEST_F(GroupStormTest, EndsWithOneGroupForEverybody) {
    const auto [seed, seconds] = storm_settings();
    Dice dice(seed);
    {
        std::vector<std::unique_ptr<Player>> players;
        std::vector<Player*> targets;
        for (const auto& [user, name] : people) {
            players.push_back(std::make_unique<Player>(*user, server->url(), group, "GroupStormPlayer.*"));
            targets.push_back(players.back().get());
            user->close();
            targets.back()->start(dice.below(1'000'000));
        }
        for (const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
             std::chrono::steady_clock::now() < end;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(300)));
            make_trouble(*server, dice, targets, 3s);
        }
    }
    end_trouble(*server);
    for (const auto& [user, name] : people) {
        user->open();
        GroupTest::start(*user);
    }
    calm_down(std::chrono::seconds(90 + seconds));

    const std::vector<const User*> all{&ada, &ben, &cleo, &dan, &eve, &fay};
    EXPECT_TRUE(eventually([&] { return GroupTest::is_one(all, group); })) << views_of_all();
    // This includes people who were removed from time to time: others may have learned late that they are
    // back.
    for (const auto* user : all) {
        if (!GroupTest::is_in(*user, group))
            continue;
        EXPECT_TRUE(catches_up(*user)) << whereabouts(differences(said(ada), said(*user))) << views_of_all();
    }
    EXPECT_FALSE(said(ada).empty());

    attempt(operations::remove_member(ada, group, fay.account()));
    ASSERT_TRUE(eventually([&] { return !GroupTest::is_in(fay, group); }));
    ASSERT_TRUE(operations::add_members(ada, group, {fay.account()}).wait());
    EXPECT_TRUE(catches_up(fay)) << whereabouts(differences(said(fay), said(ada)));
    ASSERT_TRUE(operations::leave_group(ada, group).wait());
    EXPECT_TRUE(eventually([&] { return !GroupTest::is_in(ada, group) && GroupTest::is_one(all, group); }))
        << views_of_all();
}

/// Everybody manages the group, and nobody can wait for the others: their clocks are behind by the same
/// amount, so that they name the same times, and some have no network meanwhile.
TEST_F(GroupStormTest, ChangesThatCrossEndInTheSameGroupAndAllCount) {
    const auto [seed, seconds] = storm_settings();
    Dice dice(seed);
    const std::vector<User*> admins{&ada, &ben, &cleo};
    const std::vector<const User*> all{&ada, &ben, &cleo, &dan, &eve, &fay};
    for (const auto* admin : {&ben, &cleo})
        ASSERT_TRUE(operations::set_member_role(ada, group, admin->account(), true).wait());
    ASSERT_TRUE(eventually([&] { return GroupTest::is_one(all, group); }));

    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
    for (int round = 0; round < 3 || std::chrono::steady_clock::now() < end; ++round) {
        SCOPED_TRACE(fmt::format("round {}", round));
        std::string story;
        server->hooks().delay_frames(std::chrono::milliseconds(dice.below(100)));
        std::set<User*> away;
        for (const auto& [user, name] : people)
            if (dice.below(3) == 0) {
                away.insert(user);
                user->messenger().stop();
                story += name + " is away. ";
            }
        if (dice.below(3) > 0) {
            story += "Same times. ";
            for (const auto* admin : admins)
                GroupTest::run(*admin, "UPDATE conversation SET heardTs = ? WHERE id = ?", now_ms() + 10'000,
                               group);
        }
        const auto title = writing_time();
        const auto timer = 86'400 * (1 + dice.below(300));
        const bool history = dice.below(2) == 0;
        std::map<const User*, std::set<bool>> moves; ///< who was added (true) and removed
        const auto move = [&](User& admin) {
            const auto* person = dice.one_of(std::array{&dan, &eve, &fay});
            const bool is_in = std::ranges::count(views::group_members(admin, group).value(),
                                                  person->account(), &GroupMember::account);
            const bool moved = (is_in ? operations::remove_member(admin, group, person->account())
                                      : operations::add_members(admin, group, {person->account()}))
                                   .wait()
                                   .has_value();
            EXPECT_TRUE(moved);
            moves[person].insert(!is_in);
            story += fmt::format("{} {} {}. ", admin.account().substr(0, 4), is_in ? "removes" : "adds",
                                 person->account().substr(0, 4));
        };
        std::vector<std::function<void()>> changes{
            [&] { EXPECT_TRUE(operations::rename_group(ada, group, title).wait()); },
            [&] { EXPECT_TRUE(operations::set_timer(ben, group, timer).wait()); },
            [&] { EXPECT_TRUE(operations::set_group_history(cleo, group, history).wait()); },
        };
        for (auto* admin : admins)
            if (dice.below(2) == 0)
                changes.emplace_back([&, admin] { move(*admin); });
        while (!changes.empty()) {
            const auto next = changes.begin() + dice.below(static_cast<int>(changes.size()));
            (*next)();
            changes.erase(next);
            if (dice.below(3) == 0)
                std::this_thread::sleep_for(std::chrono::milliseconds(dice.below(200)));
        }
        for (auto* user : away) {
            // Sometimes long enough that the owner has answered the changes of the others.
            std::this_thread::sleep_for(
                std::chrono::milliseconds(dice.below(dice.below(3) == 0 ? 6000 : 500)));
            GroupTest::start(*user);
        }
        ASSERT_TRUE(eventually([&] {
            const auto summary = views::group_summary(ada.messenger(), group);
            return GroupTest::is_one(all, group) && summary->title == title && summary->timer == timer &&
                   summary->history == history && std::ranges::all_of(moves, [&](const auto& move) {
                       return move.second.size() > 1 ||
                              GroupTest::is_in(*move.first, group) == *move.second.begin();
                   });
        })) << story
            << title << " " << timer << " " << history << "\n"
            << views_of_all();
        calm_down(30s);
        EXPECT_TRUE(GroupTest::is_one(all, group)) << story << views_of_all();
    }
}

} // namespace
} // namespace velmo
