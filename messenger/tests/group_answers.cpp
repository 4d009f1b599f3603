#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/contacts.h"
#include "messenger/engine/sending.h"
#include "messenger/groups/change.h"
#include "messenger/tests/group_test.h"
#include "messenger/tests/intake.h"

namespace velmo {
namespace {

using testing::ElementsAre;

/// Ada owns a group in which Ben and Cleo are admins, and all of them know it.
struct AgreementTest : GroupTest {
    std::string group;

    AgreementTest() {
        start_all();
        introduce(ben, dan);
        group = form_group({&ben, &cleo});
        for (const auto* admin : {&ben, &cleo})
            EXPECT_TRUE(operations::set_member_role(ada, group, admin->account(), true).wait());
        EXPECT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, group); }));
    }
};

TEST_F(AgreementTest, ChangesThatCrossEndAlike) {
    for (auto* user : {&ada, &ben, &cleo})
        (*user)->stop();
    ASSERT_TRUE(operations::rename_group(ben, group, "Ben's").wait());
    ASSERT_TRUE(operations::set_timer(cleo, group, 3600).wait());
    ASSERT_TRUE(operations::set_group_history(ada, group, false).wait());
    for (auto* user : {&cleo, &ben, &ada})
        start(*user);
    EXPECT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, group); }));
}

/// What somebody changed while their clock was days ahead was refused by all others, and mustn't keep them
/// from hearing each other.
TEST_F(AgreementTest, AClockThatWasWrongOnceKeepsNobodyOut) {
    const auto rename = [&](User& who, const std::string& title) {
        ASSERT_TRUE(operations::rename_group(who, group, title).wait());
        EXPECT_TRUE(eventually([&] {
            return agree({&ada, &ben, &cleo}, group) &&
                   views::group_summary(ada.messenger(), group)->title == title;
        })) << title;
    };
    constexpr auto two_days = 2 * 86'400'000;
    for (auto* user : {&cleo, &ada}) { // an admin, and the owner
        const auto set_ahead = [&] {
            run(*user,
                "UPDATE conversation SET rosterTs = rosterTs + ?1, heardTs = heardTs + ?1 WHERE id = ?2",
                two_days, group);
        };
        set_ahead();
        rename(ben, "Heard by " + user->account());
        set_ahead();
        rename(*user, "Said by " + user->account());
    }
}

/// Ben knows that he will be removed. Before, he tells only Cleo of a change that seems to be from tomorrow:
/// it adds Dan, and Ben himself once more.
TEST_F(AgreementTest, NobodyStaysByAChangeThatOnlyOneWasTold) {
    auto secret = ben->state().store->read([&](sqlite::Connection& db) -> sqlite::Result<Envelope> {
        return groups::record_of(ben->state(), db, *TRY(ConversationRow::get(db, group)));
    });
    ASSERT_TRUE(secret);
    secret->since = secret->ts;
    secret->ts += 20LL * 3600 * 1000;
    secret->members->front().added_at = secret->ts;
    secret->members->push_back({.account = dan.account(),
                                .ik = b64url(dan->state().identity.x25519_public()),
                                .name = "Dan",
                                .role = {},
                                .added_at = secret->ts});
    send_now(ben->state(), cleo.account(), *secret, "msg");
    ASSERT_TRUE(eventually([&] { return group_of(cleo, group).contains(dan.account()); }));
    ASSERT_TRUE(operations::remove_member(ada, group, ben.account()).wait());
    EXPECT_TRUE(eventually([&] { return agree({&ada, &cleo}, group); }));
    EXPECT_EQ(group_of(cleo, group).find(ben.account()), std::string::npos);
}

TEST_F(AgreementTest, WhoWasRemovedBringsNobodyIn) {
    ben->stop();
    ASSERT_TRUE(operations::remove_member(ada, group, ben.account()).wait());
    ASSERT_TRUE(eventually([&] { return waiting_of(ada).empty(); }));
    ASSERT_TRUE(operations::add_members(ben, group, {dan.account()}).wait());
    start(ben);
    ASSERT_TRUE(eventually([&] { return !is_in(ben, group); }));
    // Dan was added by somebody with outdated information, and the owner tells him that he isn't in the
    // group.
    EXPECT_TRUE(eventually([&] { return lines_of(dan, group).size() == 2; }));
    EXPECT_THAT(lines_of(dan, group), ElementsAre("Ben added you", "Ada removed you"));
    EXPECT_FALSE(is_in(dan, group));
    EXPECT_TRUE(agree({&ada, &cleo}, group));
}

TEST_F(AgreementTest, WhoLeftIsNotBroughtBackByThoseWhoDidntKnow) {
    for (auto* user : {&ben, &cleo})
        (*user)->stop();
    ASSERT_TRUE(operations::leave_group(ada, group).wait());
    ASSERT_TRUE(operations::add_members(ben, group, {dan.account()}).wait());
    start(ben);
    start(cleo);
    EXPECT_TRUE(eventually([&] {
        return !is_in(ada, group) && is_in(ben, group) && waiting_of(ben).empty() &&
               views::group_members(ben.messenger(), group)->size() < 4 &&
               is_one({&ada, &ben, &cleo, &dan}, group);
    }));
}

TEST_F(AgreementTest, WhoCameUnawaresHearsThatTheOwnerHasLeft) {
    ben->stop();
    ASSERT_TRUE(operations::add_members(ben, group, {dan.account()}).wait());
    ASSERT_TRUE(operations::leave_group(ada, group).wait()); // she has never heard of Dan
    start(ben);
    // If Ben succeeds her, Dan stays. Otherwise Ben has changed a group that no longer existed.
    EXPECT_TRUE(eventually([&] { return !is_in(ada, group) && is_one({&ada, &ben, &cleo, &dan}, group); }));
}

TEST_F(AgreementTest, AnOwnerWhoLeavesSaysWhoFollows) {
    // Everybody but her has different information about who joined first.
    run(ben, "UPDATE conversation SET joinedAt = 2 WHERE id = ?", group);
    run(ben, "UPDATE member SET addedAt = 1 WHERE account = ?", cleo.account());
    run(cleo, "UPDATE conversation SET joinedAt = 2 WHERE id = ?", group);
    run(cleo, "UPDATE member SET addedAt = 1 WHERE account = ?", ben.account());
    ASSERT_TRUE(operations::leave_group(ada, group).wait());
    EXPECT_TRUE(eventually([&] { return !is_in(ada, group) && is_one({&ben, &cleo}, group); }));
}

TEST_F(AgreementTest, AnOwnerWhoLeavesAnswersBefore) {
    ben->stop();
    ASSERT_TRUE(operations::remove_member(ada, group, ben.account()).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &cleo}, group); }));
    ASSERT_TRUE(operations::add_members(ben, group, {dan.account()}).wait());
    start(ben);
    ASSERT_TRUE(eventually([&] {
        return is_in(dan, group) &&
               !ada.find<int>("SELECT 1 FROM groupPerson WHERE refusedAt IS NOT NULL").empty();
    }));
    ASSERT_TRUE(operations::leave_group(ada, group).wait());
    EXPECT_TRUE(eventually([&] { return !is_in(dan, group) && is_one({&ada, &ben, &cleo, &dan}, group); }));
}

TEST_F(AgreementTest, WhoHasMissedThatTheOwnerLeftAsksThem) {
    const auto& heir = ben.account() < cleo.account() ? ben : cleo;
    const std::vector<const User*> all{&ada, &ben, &cleo, &dan};
    ASSERT_TRUE(operations::add_members(ada, group, {dan.account()}).wait());
    ASSERT_TRUE(eventually([&] { return agree(all, group); }));
    /// Dan believes that Ada is the owner, and may not know a member who really is.
    const auto mislead_dan = [&](const std::string& unknown) {
        EXPECT_TRUE(dan->state().store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(db.run("UPDATE conversation SET rosterTs = rosterTs - 1 WHERE id = ?", group));
            TRY(db.run("DELETE FROM member WHERE account = ?", unknown));
            TRY(db.run("UPDATE member SET role = 'admin' WHERE role = 'owner'"));
            TRY(db.run("INSERT INTO member(conv, account, ik, role) SELECT conv, account, ik, 'owner' "
                       "FROM groupPerson WHERE account = ? ON CONFLICT DO UPDATE SET role = 'owner'",
                       ada.account()));
            return {};
        }));
    };
    ASSERT_TRUE(operations::leave_group(ada, group).wait());
    ASSERT_TRUE(eventually([&] { return is_one(all, group); }));
    mislead_dan("nobody");
    ASSERT_TRUE(operations::rename_group(heir, group, "Walkers").wait());
    EXPECT_TRUE(eventually([&] { return is_one(all, group); }));

    ASSERT_TRUE(operations::add_members(heir, group, {ada.account()}).wait());
    ASSERT_TRUE(eventually([&] { return agree(all, group); }));
    ada.close(); // she has just answered him, and does so only rarely
    ada.open();
    start(ada);
    mislead_dan(heir.account());
    ASSERT_TRUE(operations::rename_group(heir, group, "Runners").wait());
    EXPECT_TRUE(eventually([&] { return agree(all, group); }));
}

TEST_F(AgreementTest, IsReachedWithInvisibleAndBlockedMembersToo) {
    MyStatus invisible;
    invisible.state = StatusState::Invisible;
    ASSERT_TRUE(operations::set_status(cleo, invisible).wait());
    ASSERT_TRUE(operations::block(ada, cleo.account()).wait());
    ASSERT_TRUE(eventually([&] { return !views::is_online(ada, cleo.account()); }));
    ASSERT_TRUE(operations::rename_group(ada, group, "Walkers").wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, group); }));
    // Ada's answer to a change by Ben.
    ASSERT_TRUE(operations::rename_group(ben, group, "Runners").wait());
    const auto time = [&](const User& user) {
        return user.find<std::int64_t>("SELECT rosterTs FROM conversation WHERE id = ?", group);
    };
    const auto before = time(ben);
    EXPECT_TRUE(eventually([&] { return time(cleo) > before && time(cleo) == time(ada); }));
    EXPECT_TRUE(agree({&ada, &ben, &cleo}, group));
}

/// To her they always look offline, so she never hears whether her answers have arrived.
TEST_F(AgreementTest, ReachesThoseWhoHaveBlockedTheOwner) {
    const std::vector groups{group, form_group({&ben, &cleo})};
    ASSERT_TRUE(operations::set_member_role(ada, groups[1], ben.account(), true).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, groups[1]); }));
    ASSERT_TRUE(operations::block(cleo, ada.account()).wait());
    ASSERT_TRUE(eventually([&] { return !views::is_online(ada, cleo.account()); }));

    const auto time = [](const User& user, const std::string& id) {
        return user.find<std::int64_t>("SELECT rosterTs FROM conversation WHERE id = ?", id).at(0);
    };
    /// Ben changes both groups. Returns when Ada has answered.
    const auto change = [&](const std::string& title) {
        std::vector<std::int64_t> changed;
        for (const auto& id : groups) {
            ASSERT_TRUE(operations::rename_group(ben, id, title).wait());
            changed.push_back(time(ben, id));
        }
        for (std::size_t i = 0; i < groups.size(); ++i)
            EXPECT_TRUE(eventually([&] {
                return time(ada, groups[i]) > changed[i] && time(ben, groups[i]) == time(ada, groups[i]);
            }));
    };
    const auto has_heard = [&] {
        return std::ranges::all_of(groups, [&](const auto& id) { return time(cleo, id) == time(ada, id); });
    };
    change("Walkers");
    EXPECT_TRUE(eventually(has_heard));

    server->hooks().set_limit("max_body", 300); // as if these groups were large
    ASSERT_TRUE(operations::rename_group(ada, group, "Climbers").wait());
    EXPECT_TRUE(eventually(has_heard));
    server->hooks().set_limit("max_body", 6144);

    cleo->stop();
    change("Runners");
    run(ada, "UPDATE groupNews SET ts = ts - 86400000, due = 0"); // a day later
    ada.close();
    ada.open();
    start(ada);
    const auto sent_again = "SELECT 1 FROM groupNews WHERE due <= 9e15 UNION ALL SELECT 1 FROM outbox";
    EXPECT_TRUE(eventually([&] { return ada.find<int>(sent_again).empty(); })) << "it must end";
    ada->stop();
    start(cleo);
    EXPECT_TRUE(eventually(has_heard));
    EXPECT_TRUE(agree({&ben, &cleo}, group));
}

TEST_F(AgreementTest, WhoKnowsThatTheyMayNotIsAnsweredOnceAnHour) {
    ASSERT_TRUE(operations::add_members(ada, group, {dan.account()}).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo, &dan}, group); }));
    const auto meddle = [&] {
        run(dan, "UPDATE conversation SET myRole = 'admin' WHERE id = ?", group);
        ASSERT_TRUE(operations::rename_group(dan, group, "Mine").wait());
    };
    const auto answers = [&] {
        return ada.find<std::int64_t>("SELECT answers FROM groupPerson WHERE account = ?", dan.account());
    };
    meddle();
    ASSERT_TRUE(eventually([&] {
        return answers() == std::vector<std::int64_t>{1} && agree({&ada, &ben, &cleo, &dan}, group) &&
               ada.find<int>("SELECT 1 FROM groupNews").empty();
    }));
    run(ada, "UPDATE groupPerson SET refusedAt = refusedAt - 31000"); // half a minute later
    meddle();
    ASSERT_TRUE(eventually([&] { return answers() == std::vector<std::int64_t>{2}; }));
    const auto in_an_hour = ada.find<std::int64_t>("SELECT answerAt FROM conversation WHERE id = ?", group);
    EXPECT_GT(in_an_hour.at(0), now_ms() + 3'000'000);
}

/// Ada owns a group with Ben, from which Eve was removed.
struct OwnerTest : IntakeTest {
    const std::string group = "g:club";

    OwnerTest() {
        form_group(group, {&ben, &eve}, [](ConversationRow& row) {
            row.my_role = GroupRole::Owner;
            row.roster_ts = row.heard_ts = now_ms() - 60'000;
        });
        run("INSERT INTO groupPerson(conv, account, ik) SELECT conv, account, ik FROM member");
        receive(eve, leave());
        run("UPDATE conversation SET answerAt = NULL");
        run("DELETE FROM groupNews");
    }
    void run(const std::string& sql) {
        write([&](sqlite::Connection& db) { return db.run(sql); });
    }
    Envelope leave() const {
        auto leave = Envelope::make(EnvelopeType::Conv);
        leave.conv = group;
        leave.state = "leave";
        return leave;
    }
    Envelope record(const std::vector<const Person*>& members,
                    const std::optional<std::string>& role = "admin") {
        auto record = Envelope::make(EnvelopeType::Conv);
        record.conv = group;
        record.title = "Mine";
        record.members.emplace();
        for (const auto* member : members)
            record.members->push_back({.account = member->account,
                                       .ik = b64url(member->identity.x25519_public()),
                                       .name = {},
                                       .role = role,
                                       .added_at = {}});
        return record;
    }
    /// How many milliseconds remain until Ada answers.
    std::optional<std::int64_t> answers_in() {
        const auto at = conversation(group)->answer_at;
        return at ? std::optional(*at - now_ms()) : std::nullopt;
    }
};

TEST_F(OwnerTest, AnswersOnlyPeopleWhoWereInTheGroup) {
    Person stranger;
    receive(stranger, record({&stranger, &ben}));
    EXPECT_EQ(answers_in(), std::nullopt) << "a stranger";
    receive(ben, record({&ben}, "owner"));
    EXPECT_EQ(answers_in(), std::nullopt) << "somebody who claims to be the owner";

    receive(eve, record({&eve, &stranger}));
    EXPECT_LT(answers_in(), 10'000) << "somebody who was in it";
    EXPECT_EQ(count("groupNews"), 2); // Eve and the stranger
    EXPECT_EQ(conversation(group)->title, "Club");

    // An answer that is still waiting for her is outdated by Ada's later changes.
    run("UPDATE groupNews SET ts = 1");
    run("UPDATE conversation SET answerAt = NULL");
    receive(eve, record({&eve}));
    EXPECT_EQ(count("groupNews WHERE ts IS NULL AND account = '" + eve.account + "'"), 1);

    // She has been told, and continues.
    for (int i = 0; i < 30; ++i) {
        run("UPDATE conversation SET answerAt = NULL");
        receive(eve, record({&eve}));
    }
    EXPECT_GT(answers_in(), 3'000'000);

    std::vector<Person> crowd(80);
    std::vector<const Person*> listed{&eve};
    for (const auto& person : crowd)
        listed.push_back(&person);
    receive(eve, record(listed));
    EXPECT_EQ(count("groupNews"), 50);
}

/// Otherwise strangers could invite somebody to invented groups, and see by the answers when they are there.
TEST_F(OwnerTest, SaysNothingInGroupsThatTheyAreOnlyInvitedTo) {
    Person stranger, accomplice;
    for (const auto* own_role : {"owner", "member"}) {
        auto invitation = record({&stranger, &accomplice});
        invitation.conv = fmt::format("g:{}", own_role);
        const bool is_owner = own_role == std::string_view("owner");
        invitation.members->front().role = is_owner ? "admin" : "owner";
        invitation.members->back().role.reset();
        invitation.members->push_back(
            {.account = ada.account(), .ik = {}, .name = {}, .role = own_role, .added_at = {}});
        receive(stranger, invitation);
        ASSERT_TRUE(conversation(*invitation.conv)->invite);

        auto change = record({&accomplice}, is_owner ? "admin" : "owner");
        change.conv = invitation.conv;
        change.ts = invitation.ts + 1;
        receive(accomplice, change);
        EXPECT_EQ(conversation(*invitation.conv)->answer_at, std::nullopt);
    }
    EXPECT_EQ(count("groupNews"), 0);
    EXPECT_EQ(count("outbox"), 0);
}

TEST_F(OwnerTest, AnswersSeveralQuestionsAtOnce) {
    auto question = record({&ben}, std::nullopt);
    question.state = "ask";
    question.members->push_back(
        {.account = ada.account(), .ik = {}, .name = {}, .role = "owner", .added_at = {}});
    const auto asked_at = now_ms();
    for (int i = 0; i < 3; ++i)
        receive(ben, question);
    EXPECT_EQ(count("groupNews"), 1);
    EXPECT_EQ(count(fmt::format("groupNews WHERE due > {}", asked_at)), 1) << "it waits for more of them";
}

TEST_F(OwnerTest, AnswersAChangeAlsoToMembersMissingInIt) {
    Person cleo;
    const auto& key = cleo.identity.x25519_public();
    const MemberRow row{.conv = group, .account = cleo.account, .ik = {key.begin(), key.end()}};
    write([&](sqlite::Connection& db) { return row.insert(db); });
    run("UPDATE member SET role = 'admin' WHERE account = '" + ben.account + "'");
    auto renamed = record({&ben});
    renamed.members->push_back(
        {.account = ada.account(), .ik = {}, .name = {}, .role = "owner", .added_at = {}});
    receive(ben, renamed);
    EXPECT_EQ(conversation(group)->title, "Mine");
    EXPECT_EQ(count("member"), 1);
    EXPECT_EQ(count("groupNews WHERE account = '" + cleo.account + "'"), 1);
}

TEST_F(OwnerTest, RefusesTimesFromFarAhead) {
    auto ahead = record({&ben}, std::nullopt);
    ahead.ts += 25LL * 3600 * 1000;
    receive(ben, ahead);
    EXPECT_LT(conversation(group)->heard_ts, now_ms() + 1000);
    ahead.ts -= 2LL * 3600 * 1000;
    receive(ben, ahead); // rejected, but noted: Ada's next change is later
    EXPECT_EQ(conversation(group)->heard_ts, ahead.ts);
    ASSERT_TRUE(operations::rename_group(ada, group, "Ours").wait());
    EXPECT_GT(conversation(group)->roster_ts, ahead.ts);
    EXPECT_LT(conversation(group)->roster_ts, ahead.ts + 1000);
    const auto message = operations::send_text(ada, group, {.text = "now"}).wait().value();
    EXPECT_LT(this->message(message)->ts, now_ms() + 1000);
}

} // namespace
} // namespace velmo
