#include "core/envelope.h"
#include "messenger/intake/access.h"
#include "messenger/polls.h"
#include "messenger/tests/group_test.h"
#include "messenger/tests/intake.h"

namespace velmo {
namespace {

using testing::ElementsAre;

/// Ada is in a group with Ben, who owns it and brings Eve in. It takes a while until Ada hears that.
struct NewcomerTest : IntakeTest {
    const std::string group = "g:club";
    const std::int64_t earlier = now_ms() - 60'000;

    NewcomerTest() { form_group(group, {&ben}); }
    template <class... Values> void run(std::string_view sql, const Values&... values) {
        write([&](sqlite::Connection& db) { return db.run(sql, values...); });
    }
    std::string say(const std::string& words) {
        return operations::send_text(ada, group, {.text = words}).wait().value();
    }
    /// Marks everything that is waiting as sent at that time.
    void all_leaves(std::int64_t time) {
        run("UPDATE groupWord SET leftAt = ? WHERE leftAt IS NULL", time);
        run("DELETE FROM outbox");
        run("UPDATE message SET status = 'sent' WHERE status = 'queued'");
    }
    /// Ada learns who else is in the group besides her and Ben, and since when.
    void hear(const std::vector<std::pair<const Person*, std::int64_t>>& others, bool history = true) {
        auto record = Envelope::make(EnvelopeType::Conv);
        record.ts = now_ms() + ++m_records;
        record.conv = group;
        record.history = history;
        record.members = {{.account = ada.account(), .ik = {}, .name = {}, .role = {}, .added_at = {}}};
        const auto add = [&](const Person& person, std::optional<std::int64_t> time) {
            record.members->push_back({.account = person.account,
                                       .ik = b64url(person.identity.x25519_public()),
                                       .name = {},
                                       .role = {},
                                       .added_at = time});
        };
        add(ben, std::nullopt);
        record.members->back().role = "owner";
        for (const auto& [person, time] : others)
            add(*person, time);
        receive(ben, record);
    }
    /// What is queued for somebody.
    std::vector<std::string> told(const Person& person) {
        std::vector<std::string> all;
        for (const auto& copy :
             ada.find<Bytes>("SELECT envelope FROM outbox WHERE \"to\" = ? ORDER BY seq", person.account)) {
            const auto envelope = Envelope::from_json(copy).value();
            EXPECT_TRUE(signed_record(envelope, ada.account())) << text_of(copy);
            all.push_back(envelope.text.value_or(std::string(tag_of(envelope.type))));
        }
        return all;
    }

private:
    int m_records = 0;
};

TEST_F(NewcomerTest, HearsWhatLeftSinceTheyCame) {
    const auto poll =
        operations::create_poll(ada, group, {.question = "Tea?", .options = {"Yes", "No"}}).wait().value();
    const auto wrong = say("wrong");
    const auto silly = say("silly");
    all_leaves(earlier - 1);

    say("hello");
    ASSERT_TRUE(operations::edit_message(ada, wrong, {.text = "right"}).wait());
    ASSERT_TRUE(operations::vote(ada, poll, {0}).wait());
    ASSERT_TRUE(operations::end_poll(ada, poll).wait());
    ASSERT_TRUE(operations::delete_for_everyone(ada, {silly}).wait());
    const auto gone = say("gone");
    all_leaves(earlier + 1);
    ASSERT_TRUE(operations::delete_message(ada, gone).wait());
    say("still here");

    hear({{&eve, earlier}});
    EXPECT_THAT(told(eve), ElementsAre("hello", "right", "vote", "poll-end", "delete", "still here"));
    hear({{&eve, earlier}});
    EXPECT_EQ(told(eve).size(), 6);

    // The server doesn't store messages that the others have had for a while.
    EXPECT_THAT(ada.find<std::string>("SELECT kind FROM outbox WHERE \"to\" = ? ORDER BY seq", eve.account),
                ElementsAre("eph", "eph", "eph", "eph", "eph", "msg"));

    Person fay;
    hear({{&eve, earlier}, {&fay, now_ms()}});
    EXPECT_THAT(told(fay), ElementsAre("still here"));
    hear({{&fay, now_ms()}});
    EXPECT_THAT(told(eve), ElementsAre("still here")) << "who has gone waits for nothing old";
}

/// They needn't exist.
TEST_F(NewcomerTest, MayBeManyWithoutMakingTheUserSendForEver) {
    for (int i = 0; i < 30; ++i)
        say("hello");
    all_leaves(now_ms());
    std::vector<Person> crowd(90);
    std::vector<std::pair<const Person*, std::int64_t>> named;
    named.reserve(crowd.size());
    for (const auto& person : crowd)
        named.emplace_back(&person, 0);
    hear(named);
    EXPECT_EQ(told(crowd.front()).size(), 22);
    EXPECT_EQ(told(crowd.back()).size(), 22);

    say("new");
    named.emplace_back(&eve, 0);
    hear(named);
    EXPECT_THAT(told(eve), testing::Contains("new"));
    EXPECT_LT(told(eve).size(), 25);
    ASSERT_TRUE(operations::leave_group(ada, group).wait());
    EXPECT_EQ(count("outbox WHERE kind = 'eph'"), 0);
}

TEST_F(NewcomerTest, HearsNothingFromBeforeWhereThatIsTheRule) {
    say("before");
    const auto came = now_ms() + 5;
    ASSERT_TRUE(eventually([&] { return now_ms() > came; }));
    say("since");
    hear({{&eve, came}}, false);
    EXPECT_THAT(told(eve), ElementsAre("since"));
}

/// Somebody removes Eve. The owner hasn't heard of that and makes another change, which adds her again
/// without her noticing.
TEST_F(NewcomerTest, HearsWhatWasSaidWhileTheyWereTakenOut) {
    hear({{&eve, 1}});
    say("all");
    all_leaves(now_ms());
    ASSERT_TRUE(eventually([&, time = now_ms()] { return now_ms() > time; }));
    hear({});
    say("the others");
    all_leaves(now_ms());
    hear({{&eve, 1}});
    EXPECT_THAT(told(eve), ElementsAre("the others"));
}

/// The others don't have it yet, so nobody else could tell Eve.
TEST_F(NewcomerTest, HearsWhatHasNotLeftYetFromWhoeverAddsThem) {
    know(eve, ContactState::Active);
    say("on the train");
    ASSERT_TRUE(operations::add_members(ada, group, {eve.account}).wait());
    EXPECT_THAT(ada.find<std::string>("SELECT CAST(envelope AS TEXT) ->> 'type' FROM outbox "
                                      "WHERE \"to\" = ? ORDER BY seq",
                                      eve.account),
                ElementsAre("conv", "text"));
}

TEST_F(NewcomerTest, WaitsForTheUserToTryAgain) {
    const auto failed = say("hello");
    run("UPDATE message SET status = 'failed'");
    run("UPDATE outbox SET parked = 1");
    hear({{&eve, earlier}});
    EXPECT_THAT(ada.find<int>("SELECT parked FROM outbox"), ElementsAre(1, 1));
    ASSERT_TRUE(operations::retry_message(ada, failed).wait());
    EXPECT_THAT(ada.find<int>("SELECT parked FROM outbox"), ElementsAre(0, 0));
}

/// Ben writes on his way home while Ada adds Cleo.
TEST_F(GroupTest, WhatSomebodyWroteOfflineReachesNewcomersToo) {
    start_all();
    const auto group = form_group({&ben});
    ben->stop();
    write(ben, group, "on the train");
    ASSERT_TRUE(operations::add_members(ada, group, {cleo.account()}).wait());
    cleo.expect<events::SyncProgressChanged>(
        [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; });
    run(cleo, "CREATE TRIGGER asks_nobody BEFORE INSERT ON message WHEN new.status = 'history' "
              "BEGIN SELECT raise(IGNORE); END");
    start(ben);
    EXPECT_TRUE(
        eventually([&] { return texts_of(cleo, group) == std::vector<std::string>{"on the train"}; }));
}

/// Cleo is online when Ben learns that she is in the group, but her computer crashes before she has stored
/// what he sends her.
TEST_F(GroupTest, WhatNewcomersMissedSurvivesACrash) {
    start_all();
    const auto group = form_group({&ben});
    write(ben, group, "hello");
    ASSERT_TRUE(eventually([&] { return waiting_of(ben).empty(); }));
    ben->stop();
    run(ben, "UPDATE groupWord SET leftAt = leftAt + 3600000"); // as if it had left after Cleo came
    ASSERT_TRUE(operations::add_members(ada, group, {cleo.account()}).wait());
    cleo.expect<events::SyncProgressChanged>(
        [](auto& event) { return event.stage == events::SyncProgressChanged::Stage::Done; });
    run(cleo, "DELETE FROM message WHERE conv = ? AND type = 'text'", group);
    run(cleo, "CREATE TRIGGER asks_nobody BEFORE INSERT ON message WHEN new.status = 'history' "
              "BEGIN SELECT raise(IGNORE); END");

    cleo.open();
    cleo->state().net.start(); // connected, but nobody takes what arrives
    start(ben);
    ASSERT_TRUE(
        eventually([&] { return is_in(ben, group) && views::group_members(ben, group)->size() == 3; }));
    ASSERT_TRUE(eventually([&] { return waiting_of(ben).empty(); }));
    cleo.open();
    start(cleo);
    EXPECT_TRUE(eventually([&] { return texts_of(cleo, group) == std::vector<std::string>{"hello"}; }));
}

} // namespace
} // namespace velmo
