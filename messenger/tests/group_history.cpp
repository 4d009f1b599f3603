#include "core/base64url.h"
#include "core/ids.h"
#include "messenger/contacts.h"
#include "messenger/engine/presence_watch.h"
#include "messenger/groups/history.h"
#include "messenger/groups/history_apply.h"
#include "messenger/polls.h"
#include "messenger/tests/group_test.h"

#include <random>

namespace velmo {
namespace {

using groups::HistoryPlace;
using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

struct HistoryTest : GroupTest {
    std::string group;

    /// Ada and Ben write texts, edits, deletions and votes.
    void talk(int texts) {
        for (int i = 0; i < texts; ++i)
            write(i % 2 ? ada : ben, group, fmt::format("text {}", i));
        const auto wrong = write(ada, group, "worng");
        EXPECT_TRUE(operations::edit_message(ada, wrong, {.text = "right"}).wait());
        const auto gone = write(ben, group, "never mind");
        EXPECT_TRUE(eventually([&] { return views::message(ada.messenger(), gone).has_value(); }));
        EXPECT_TRUE(operations::delete_for_everyone(ben, {gone}).wait());
        const auto poll = operations::create_poll(ada, group, {.question = "Tea?", .options = {"Yes", "No"}})
                              .wait()
                              .value();
        EXPECT_TRUE(operations::vote(ada, poll, {0}).wait());
        EXPECT_TRUE(eventually([&] { return views::message(ben.messenger(), poll).has_value(); }));
        EXPECT_TRUE(operations::vote(ben, poll, {1}).wait());
        EXPECT_TRUE(operations::end_poll(ada, poll).wait());
        EXPECT_TRUE(eventually([&] { return said(ada) == said(ben); }));
    }
    /// The newest page that Ada would send to Ben.
    groups::HistoryPage newest_page() const {
        const auto read = [&](sqlite::Connection& db) {
            return groups::history_page(db, group, ben.account(), HistoryPlace::newest());
        };
        return ada->state().store->read(read).value().value();
    }
    /// Where the user's history has gaps, and whether they are going to ask for all of it again.
    static std::vector<std::string> missing(const User& user) {
        return user.find<std::string>(
            "SELECT ts || '|' || id FROM historyGap UNION ALL "
            "SELECT 'since ' || arrivedAt FROM conversation WHERE arrivedAt IS NOT NULL");
    }
    /// Everything that was said, including votes and whether polls are closed.
    std::vector<std::string> said(const User& user) const {
        return user.find<std::string>(R"(
            SELECT id || ' ' || CASE author WHEN '' THEN ?1 ELSE author END || ' ' || text || ' ' ||
                   coalesce((SELECT closeId FROM poll WHERE msg = message.id), '') || ' ' || coalesce(
                       (SELECT group_concat(person || choices) FROM
                           (SELECT choices, CASE voter WHEN '' THEN ?1 ELSE voter END AS person
                            FROM pollVote WHERE msg = message.id ORDER BY 2)), '')
            FROM message WHERE conv = ?2 AND type <> 'system' ORDER BY ts, id)",
                                      user.account(), group);
    }
};

TEST_F(HistoryTest, ANewcomerCatchesUp) {
    start_all();
    group = form_group({&ben});
    talk(200);
    // Messages sent at the moment when somebody joins are also sent to them directly.
    for (const auto* user : {&ada, &ben})
        ASSERT_TRUE(eventually([&] {
            return user->find<int>("SELECT 1 FROM groupWord WHERE coalesce(leftAt, ?1) >= ?1", now_ms())
                .empty();
        }));
    ASSERT_TRUE(operations::add_members(ada, group, {cleo.account()}).wait());
    EXPECT_TRUE(eventually([&] { return said(cleo) == said(ada); }));
    EXPECT_EQ(views::chat_entry(cleo.messenger(), group)->unread, 0);
    EXPECT_EQ(cleo.expect<events::SyncProgressChanged>(
                      [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; })
                  .count,
              206);

    ASSERT_TRUE(operations::set_group_history(ada, group, false).wait());
    ASSERT_TRUE(operations::add_members(ada, group, {dan.account()}).wait());
    ASSERT_TRUE(eventually([&] { return is_in(dan, group); }));
    dan.expect<events::SyncProgressChanged>(
        [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; });
    EXPECT_THAT(said(dan), IsEmpty());
}

TEST_F(HistoryTest, ANewcomerAsksThoseWhoWereThereFirst) {
    start_all();
    group = form_group({&ben});
    talk(10);
    for (auto* newcomer : {&cleo, &dan}) {
        ASSERT_TRUE(operations::add_members(ada, group, {newcomer->account()}).wait());
        EXPECT_TRUE(eventually([&] { return said(*newcomer) == said(ada); }));
        run(*newcomer, "DELETE FROM message"); // as if they were still catching up
    }
}

TEST_F(HistoryTest, WhoeverIsStillCatchingUpIsNotTheOnlyOneAsked) {
    start_all();
    group = form_group({&ben, &cleo, &dan});
    talk(100);
    ASSERT_TRUE(eventually([&] { return said(cleo) == said(ada) && said(dan) == said(ada); }));
    for (const auto* statement :
         {"DELETE FROM message WHERE rowid % 2", "UPDATE conversation SET histDone = 0",
          // From here on, Cleo can't store any more history.
          "CREATE TRIGGER deaf BEFORE INSERT ON message WHEN new.status = 'history' "
          "BEGIN SELECT raise(IGNORE); END",
          "CREATE TRIGGER never_done AFTER UPDATE ON conversation WHEN new.histDone "
          "BEGIN UPDATE conversation SET histDone = 0; END"})
        run(cleo, statement);

    run(dan, "DELETE FROM message");
    run(dan, "UPDATE conversation SET histDone = 0");
    // She is asked first.
    run(dan, "UPDATE member SET role = 'owner', addedAt = 1 WHERE account = ?", cleo.account());
    ASSERT_TRUE(eventually([&] { return dan->state().presence.is_online(cleo.account()); }));
    ASSERT_TRUE(operations::catch_up(dan, group).wait());
    EXPECT_TRUE(eventually([&] { return said(dan) == said(ada); }));
}

/// A member who was out of the group for a while may have missed messages, and is still listed among the
/// first.
TEST_F(HistoryTest, TheOwnerIsAskedBeforeThoseWhoMayHaveBeenAway) {
    introduce(cleo, dan);
    start_all();
    group = form_group({&ben, &cleo});
    talk(10);
    ASSERT_TRUE(eventually([&] { return said(cleo) == said(ada); }));
    run(cleo, "DELETE FROM message WHERE text = 'right'");
    run(cleo, "CREATE TRIGGER deaf BEFORE INSERT ON message WHEN new.status = 'history' "
              "BEGIN SELECT raise(IGNORE); END");
    run(ada, "UPDATE member SET addedAt = 1 WHERE account = ?", cleo.account());
    for (const auto* user : {&ada, &cleo})
        ASSERT_TRUE(eventually([&] { return dan->state().presence.is_online(user->account()); }));
    ASSERT_TRUE(operations::add_members(ada, group, {dan.account()}).wait());
    EXPECT_TRUE(eventually([&] { return said(dan) == said(ada); }));
}

/// Members who are asked claim to have the complete history, but they may have just come online, or have
/// blocked somebody. So newcomers ask another member a few seconds later, even after a restart.
TEST_F(HistoryTest, ANewcomerAsksAnotherMemberToo) {
    start_all();
    group = form_group({&ben});
    talk(10);
    run(ada, "DELETE FROM message WHERE author <> ''");
    ASSERT_TRUE(operations::add_members(ada, group, {cleo.account()}).wait());
    const auto asks = [&] {
        return *cleo.expect<events::SyncProgressChanged>(
                        [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; })
                    .peer;
    };
    EXPECT_EQ(asks(), ada.account());
    cleo.open();
    start(cleo);
    const auto first = asks(); // it depends on whom she sees first
    EXPECT_NE(asks(), first);
    EXPECT_EQ(said(cleo), said(ben));
    EXPECT_THAT(missing(cleo), IsEmpty());
}

/// After a restart, velmo asks the others for the newest messages.
TEST_F(HistoryTest, WhatSomebodyDeletedForThemselvesStaysAway) {
    start_all();
    group = form_group({&ben});
    talk(4);
    for (const auto& message : ben.find<std::string>("SELECT id FROM message WHERE text LIKE 'text %'"))
        ASSERT_TRUE(operations::delete_message(ben, message).wait());
    const auto left = said(ben);
    ben.open();
    start(ben);
    ben.expect<events::SyncProgressChanged>(
        [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; });
    EXPECT_EQ(said(ben), left);
}

TEST_F(HistoryTest, WhatBlockedPeopleSaidIsSkipped) {
    start_all();
    group = form_group({&ben});
    talk(10);
    ASSERT_TRUE(operations::block(cleo, ben.account()).wait());
    ASSERT_TRUE(operations::add_members(ada, group, {cleo.account()}).wait());
    cleo.expect<events::SyncProgressChanged>(
        [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; });
    EXPECT_EQ(
        cleo.find<std::string>("SELECT id FROM message WHERE type <> 'system' ORDER BY id"),
        ada.find<std::string>("SELECT id FROM message WHERE type <> 'system' AND author = '' ORDER BY id"));
    EXPECT_THAT(cleo.find<std::string>("SELECT voter FROM pollVote"), ElementsAre(ada.account()));
}

TEST_F(HistoryTest, AnotherMemberGoesOnWhenTheFirstVanishes) {
    start_all();
    group = form_group({&ben, &cleo});
    talk(10);
    ASSERT_TRUE(eventually([&] { return said(cleo) == said(ada); }));
    dan->stop();
    ASSERT_TRUE(operations::add_members(ada, group, {dan.account()}).wait());
    for (const auto* user : {&ada, &ben, &cleo}) // nobody answers
        run(*user, "UPDATE conversation SET invite = 1 WHERE id = ?", group);
    start(dan);
    const auto asked =
        *dan.expect<events::SyncProgressChanged>([](auto& event) { return event.peer.has_value(); }).peer;
    for (const auto* user : {&ada, &ben, &cleo}) { // before the next one is asked
        run(*user, "UPDATE conversation SET invite = 0 WHERE id = ?", group);
        refresh_watch((*user)->state()); // they may have lost sight of Dan meanwhile
    }
    for (auto* user : {&ada, &ben, &cleo})
        if (user->account() == asked)
            (*user)->stop();
    EXPECT_TRUE(eventually([&] { return said(dan) == said(cleo); }));
}

TEST_F(HistoryTest, OnlyMembersGetPagesWithWhatTheyMaySee) {
    group = "g:club";
    auto row = ConversationRow::make(group, ChatKind::Group, std::nullopt, 1);
    const MemberRow member{.conv = group, .account = "ben", .ik = Bytes(32), .added_at = 1050};
    ASSERT_TRUE(ada->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        TRY(member.insert(db));
        for (int i = 0; i < 100; ++i) {
            MessageRow message;
            message.id = fmt::format("{:03}", i);
            message.conv = group;
            message.ts = 1000 + i;
            message.type = MessageKind::Text;
            message.keep(
                SignedBytes{.rec = Bytes(i == 90 ? 30'000 : 600), .sig = {std::uint8_t(i)}, .spk = {}});
            TRY(message.insert(db));
        }
        return {};
    }));
    auto page = [&](std::string_view account, const HistoryPlace& from) {
        return ada->state()
            .store
            ->write([&](sqlite::Connection& db) -> sqlite::Result<std::optional<groups::HistoryPage>> {
                TRY(row.upsert(db));
                return groups::history_page(db, group, account == "" ? "ben" : AccountId(account), from);
            })
            .value();
    };
    const auto newest = HistoryPlace::newest();
    const auto first = page("ben", newest);
    ASSERT_TRUE(first);
    EXPECT_EQ(first->records.size(), 9); // everything before the record that is too large for any page
    EXPECT_EQ(first->next, "1091|091");
    auto seen = first->records.size();
    for (auto next = first->next; next;) {
        const auto more = page("ben", HistoryPlace::from(next));
        seen += more->records.size();
        next = more->next;
    }
    EXPECT_EQ(seen, 99);

    row.history = false;
    EXPECT_EQ(page("ben", HistoryPlace::from("1055|"))->records.size(), 5);
    EXPECT_FALSE(page("eve", newest));
    row.invite = true;
    EXPECT_FALSE(page("ben", newest));
    row.invite = false;
    row.left = true;
    EXPECT_FALSE(page("ben", newest));
}

TEST_F(HistoryTest, ReadsAnyTextAsAPlace) {
    struct Case {
        std::optional<std::string> text;
        std::string place;
    };
    const auto newest = HistoryPlace::newest().text();
    const std::vector<Case> cases{{"100|a|b", "100|a|b"},
                                  {"1|a\n9|b", "1|a"},
                                  {"1|" + std::string(100, 'a'), "1|" + std::string(64, 'a')},
                                  {"+5|", "5|"},
                                  {"-5|x", "-5|x"},
                                  {{}, newest},
                                  {"100", newest},
                                  {"|a", newest},
                                  {"+-5|a", newest},
                                  {"1 |a", newest},
                                  {"99999999999999999999|a", newest}};
    for (const auto& [text, place] : cases)
        EXPECT_EQ(HistoryPlace::from(text).text(), place) << text.value_or("none");
}

/// The link sends sixty frames a second, in order.
TEST_F(HistoryTest, AFloodOfQuestionsKeepsNobodyFromWriting) {
    start(ada);
    start(ben);
    group = form_group({&ben});
    for (int i = 0; i < 3000; ++i)
        ada->state().history.answer(ada->state(), ben.account(), group, {std::to_string(i), {}});
    write(ada, group, "still here");
    EXPECT_TRUE(eventually([&] { return texts_of(ben, group) == std::vector<std::string>{"still here"}; }));
}

TEST_F(HistoryTest, NobodyMakesItsGapsGrowForEver) {
    start(ben);
    group = "g:club";
    run(ben, "INSERT INTO conversation(id, kind, createdAt) VALUES ('g:club', 'group', 1)");
    run(ben, "INSERT INTO member(conv, account, ik) VALUES ('g:club', ?, x'00')", ada.account());
    groups::HistoryRecord said{.record = {}, .bytes = {}};
    said.record.conv = group;
    said.record.author = ada.account();
    said.record.type = "text";
    for (std::int64_t i = 1; i <= 300; ++i) {
        said.record.ts = i;
        said.record.id = fmt::format("{}", i);
        ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) {
            return groups::apply_page(db, ben.account(), group, {said}, fmt::format("{}|{}", i, i));
        }));
    }
    const auto gaps = missing(ben);
    EXPECT_LT(gaps.size(), 110);
    EXPECT_THAT(gaps, Contains("300|300"));
    EXPECT_THAT(ben.find<bool>("SELECT histDone FROM conversation WHERE id = ?", group), ElementsAre(false));
}

/// The member whom a newcomer asked first may not have had the latest messages. Some of them may be missing
/// among many that the newcomer has received directly.
TEST_F(HistoryTest, NewcomersAskOnceMoreForAllThatWasSaidSinceTheyCame) {
    group = "g:club";
    run(ben, "INSERT INTO conversation(id, kind, createdAt) VALUES ('g:club', 'group', 1)");
    const auto take_page = [&](const std::optional<std::string>& next,
                               groups::Teller teller = groups::Teller::KnowsAll) {
        return ben->state()
            .store
            ->write([&](sqlite::Connection& db) {
                return groups::apply_page(db, ben.account(), group, {}, next, teller);
            })
            .value()
            .next;
    };
    run(ben, "UPDATE conversation SET arrivedAt = 1000, arrivalHeardAt = ? WHERE id = ?", now_ms(), group);
    EXPECT_EQ(take_page("5000|a"), "5000|a");
    EXPECT_EQ(take_page({}), std::nullopt);
    EXPECT_EQ(take_page("5000|a"), std::nullopt) << "too early";
    run(ben, "UPDATE conversation SET arrivedAt = 1000000, arrivalHeardAt = 1 WHERE id = ?", group);
    EXPECT_EQ(take_page("2000000|a", groups::Teller::HasJustCome), std::nullopt) << "asks again later";
    EXPECT_EQ(take_page("2000000|a"), "2000000|a");
    EXPECT_EQ(take_page("900000|a"), "900000|a") << "shortly before";
    EXPECT_EQ(take_page("600000|a"), std::nullopt);
    EXPECT_THAT(missing(ben), IsEmpty());
}

TEST_F(HistoryTest, GoesOnAfterAnInterruption) {
    start_all();
    group = form_group({&ben});
    talk(200);
    run(ben, "UPDATE conversation SET histDone = 1, arrivedAt = NULL");       // he isn't new any more
    run(ben, "DELETE FROM message WHERE ts < (SELECT max(ts) FROM message)"); // as after a long absence
    const auto page = newest_page();
    const auto applied = ben->state().store->write([&](sqlite::Connection& db) {
        return groups::apply_page(db, ben.account(), group, groups::genuine_records(group, page.records),
                                  page.next);
    });
    ASSERT_TRUE(page.next && applied.value().next == page.next);
    ASSERT_NE(said(ben), said(ada));
    ASSERT_TRUE(operations::catch_up(ben, group).wait());
    EXPECT_TRUE(eventually([&] { return said(ben) == said(ada); }));
    EXPECT_TRUE(eventually([&] { return missing(ben).empty(); }));
}

TEST_F(HistoryTest, WhatOthersLackIsNotGivenUpBeforeAllWereAsked) {
    group = "g:club";
    run(cleo, "INSERT INTO conversation(id, kind, createdAt, joinedAt) VALUES ('g:club', 'group', 1, ?)",
        now_ms());
    for (const auto* member : {&ada, &ben})
        run(cleo, "INSERT INTO member(conv, account, ik) VALUES ('g:club', ?, x'00')", member->account());
    const auto waits_after_asking = [&](const std::set<AccountId>& asked) {
        return cleo->state()
            .store
            ->read([&](sqlite::Connection& db) -> sqlite::Result<bool> {
                return groups::others_may_know_more(db, *TRY(ConversationRow::get(db, group)), asked);
            })
            .value();
    };
    EXPECT_TRUE(waits_after_asking({ben.account()}));
    EXPECT_FALSE(waits_after_asking({ada.account(), ben.account()}));
    run(cleo, "UPDATE conversation SET joinedAt = 1");
    EXPECT_FALSE(waits_after_asking({ben.account()})) << "Ada may never come back";
}

/// Records can arrive in any order and repeatedly.
TEST_F(HistoryTest, RecordsCanArriveInAnyOrder) {
    start(ada);
    start(ben);
    group = form_group({&ben});
    talk(20);
    const auto page = newest_page();
    auto records = groups::genuine_records(group, page.records);
    ASSERT_EQ(records.size(), 27);
    EXPECT_THAT(groups::genuine_records("g:other", page.records), IsEmpty());
    std::mt19937 random(7);
    for (int round = 0; round < 5; ++round) {
        std::ranges::shuffle(records, random);
        for (const std::string table : {"message", "poll", "pollVote", "messageEdit", "tombstone"})
            run(ben, "DELETE FROM " + table + " WHERE conv = ?", group);
        auto apply = [&] {
            return ben->state()
                .store
                ->write([&](sqlite::Connection& db) {
                    return groups::apply_page(db, ben.account(), group, records, std::nullopt);
                })
                .value();
        };
        EXPECT_GT(apply().news, 20);
        EXPECT_EQ(said(ben), said(ada));
        EXPECT_EQ(apply().news, 0);
    }
}

TEST_F(HistoryTest, RefusesAPollInTheRecordOfAFile) {
    start(ada);
    start(ben);
    group = form_group({&ben});
    groups::HistoryRecord file;
    file.record.conv = group;
    file.record.id = "m";
    file.record.ts = now_ms();
    file.record.author = ada.account();
    file.record.type = "file";
    file.record.file.emplace().id = "f";
    file.record.poll = PollSpec{.q = "Tea?", .opts = {"yes", "no"}, .multi = {}};
    ASSERT_TRUE(ben->state().store->write([&](sqlite::Connection& db) {
        return groups::apply_page(db, ben.account(), group, {file}, std::nullopt);
    }));
    EXPECT_THAT(ben.find<std::string>("SELECT type FROM message WHERE id = 'm'"), ElementsAre("file"));
}

} // namespace
} // namespace velmo
