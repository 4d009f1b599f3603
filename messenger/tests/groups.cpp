#include "core/base64url.h"
#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/tests/group_test.h"
#include "messenger/tests/photo.h"

namespace velmo {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;

TEST_F(GroupTest, EverybodySeesWhatItsOwnerMakesOfIt) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    const auto do_it = [&](Operation<> operation) { EXPECT_TRUE(std::move(operation).wait()); };
    do_it(operations::rename_group(ada, group, "  Walkers "));
    do_it(operations::set_member_role(ada, group, ben.account(), true));
    do_it(operations::add_members(ada, group, {dan.account(), ben.account()}));
    do_it(operations::set_timer(ada, group, 3600));
    do_it(operations::set_group_history(ada, group, false));
    do_it(operations::set_group_photo(ada, group, png()));
    do_it(operations::remove_member(ada, group, cleo.account()));
    EXPECT_TRUE(eventually([&] { return agree({&ada, &ben, &dan}, group) && !is_in(cleo, group); }));
    EXPECT_EQ(views::group_summary(ben.messenger(), group)->title, "Walkers");
    EXPECT_EQ(views::group_summary(ben.messenger(), group)->my_role, GroupRole::Admin);
    EXPECT_EQ(views::photo(dan.messenger(), group)->data, png());
    EXPECT_THAT(lines_of(ada, group),
                ElementsAre("Group created", "You renamed the group to “Walkers”", "You made Ben an admin",
                            "You added Dan", "Messages disappear after 1 hour",
                            "You stopped new members seeing earlier messages", "You changed the group photo",
                            "You removed Cleo"));
    EXPECT_THAT(lines_of(cleo, group),
                ElementsAre("Ada added you", "Ada renamed the group to “Walkers”", "Ada made Ben an admin",
                            "Ada added Dan", "Messages disappear after 1 hour",
                            "Ada stopped new members seeing earlier messages", "Ada changed the group photo",
                            "Ada removed you"));
}

TEST_F(GroupTest, ChangesOfSeveralAtTheSameMomentAllCount) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    for (const auto* admin : {&ben, &cleo})
        ASSERT_TRUE(operations::set_member_role(ada, group, admin->account(), true).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo, &dan}, group); }));
    server->hooks().delay_frames(std::chrono::milliseconds(100));
    ASSERT_TRUE(operations::remove_member(ada, group, dan.account()).wait());
    ASSERT_TRUE(operations::rename_group(ben, group, "Walkers").wait());
    ASSERT_TRUE(operations::set_group_photo(cleo, group, png()).wait());
    EXPECT_TRUE(eventually([&] {
        return agree({&ada, &ben, &cleo}, group) && !is_in(dan, group) &&
               views::group_summary(ada.messenger(), group)->title == "Walkers" &&
               views::photo(ada.messenger(), group).has_value();
    }));

    const auto same_time = now_ms() + 10'000;
    for (const auto* user : {&ada, &ben, &cleo})
        run(*user, "UPDATE conversation SET heardTs = ? WHERE id = ?", same_time, group);
    ASSERT_TRUE(operations::rename_group(ada, group, "Runners").wait());
    ASSERT_TRUE(operations::set_timer(ben, group, 3600).wait());
    ASSERT_TRUE(operations::set_group_history(cleo, group, false).wait());
    EXPECT_TRUE(eventually([&] {
        const auto summary = views::group_summary(ada.messenger(), group);
        return agree({&ada, &ben, &cleo}, group) && summary->title == "Runners" && summary->timer == 3600 &&
               !summary->history;
    }));
}

TEST_F(GroupTest, ARemovalByAnOlderProgramLastsToo) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    ASSERT_TRUE(operations::set_member_role(ada, group, ben.account(), true).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo, &dan}, group); }));
    ben->stop();
    ASSERT_TRUE(operations::remove_member(ben, group, dan.account()).wait());
    run(ben, "UPDATE outbox SET envelope = "
             "CAST(json_remove(CAST(envelope AS TEXT), '$.since', '$.ids') AS BLOB)");
    std::this_thread::sleep_for(std::chrono::milliseconds(5)); // so that the other change is newer
    ASSERT_TRUE(operations::rename_group(ada, group, "Walkers").wait());
    ben.open(); // restarting makes him forget what he changed
    start(ben);
    EXPECT_TRUE(eventually([&] {
        return agree({&ada, &ben, &cleo}, group) && !is_in(dan, group) &&
               views::group_summary(ben.messenger(), group)->title == "Walkers";
    }));
}

TEST_F(GroupTest, PeopleWhoMeetThereAloneSeeEachOtherAsLongAsBothAreIn) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    const auto see_each_other = [&] {
        return ben->state().presence.is_online(cleo.account()) &&
               cleo->state().presence.is_online(ben.account());
    };
    EXPECT_TRUE(eventually(see_each_other));
    ASSERT_TRUE(operations::remove_member(ada, group, cleo.account()).wait());
    EXPECT_TRUE(eventually([&] {
        return !ben->state().presence.is_online(cleo.account()) &&
               !cleo->state().presence.is_online(ben.account());
    }));
    ASSERT_TRUE(operations::add_members(ada, group, {cleo.account()}).wait());
    EXPECT_TRUE(eventually(see_each_other));
}

TEST_F(GroupTest, NobodyChangesMoreThanTheirRoleAllows) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    ASSERT_TRUE(operations::set_member_role(ada, group, ben.account(), true).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo, &dan}, group); }));

    using Kind = MessengerError::Kind;
    struct Case {
        const char* what;
        Operation<> operation;
        std::optional<Kind> error;
    };
    auto refuse = [](const char* what, Operation<> operation, std::optional<Kind> error) {
        auto result = std::move(operation).wait();
        EXPECT_EQ(result ? std::nullopt : std::optional(result.error().kind()), error) << what;
    };
    auto& owner = ada;
    auto& admin = ben;
    auto& member = cleo;
    refuse("a member renames", operations::rename_group(member, group, "x"), Kind::NotAllowed);
    refuse("a member removes", operations::remove_member(member, group, dan.account()), Kind::NotAllowed);
    refuse("a member sets a timer", operations::set_timer(member, group, 60), Kind::NotAllowed);
    refuse("an admin gives a role", operations::set_member_role(admin, group, dan.account(), true),
           Kind::NotAllowed);
    refuse("an admin removes the owner", operations::remove_member(admin, group, ada.account()),
           Kind::NotAllowed);
    refuse("an admin adds a stranger", operations::add_members(admin, group, {"stranger"}),
           Kind::NotAContact);
    refuse("one removes oneself", operations::remove_member(owner, group, ada.account()), Kind::NotAMember);
    refuse("nobody there", operations::remove_member(owner, group, "stranger"), Kind::NotAMember);
    refuse("a blank title", operations::rename_group(owner, group, " \n"), Kind::Empty);
    refuse("no photo", operations::set_group_photo(owner, group, Bytes(100)), Kind::NotAPhoto);
    refuse("no group", operations::rename_group(owner, "g:none", "x"), Kind::UnknownConversation);
    refuse("an admin renames", operations::rename_group(admin, group, "Runners"), std::nullopt);
    refuse("an admin removes a member", operations::remove_member(admin, group, dan.account()), std::nullopt);
    EXPECT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, group) && !is_in(dan, group); }));
    refuse("who was removed", operations::rename_group(dan, group, "x"), Kind::NotAMember);
}

TEST_F(GroupTest, WithoutRolesEverybodyDecidesUntilSomebodyGivesOne) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    for (const auto* user : {&ada, &ben, &cleo}) {
        run(*user, "UPDATE conversation SET myRole = NULL WHERE id = ?", group);
        run(*user, "UPDATE member SET role = NULL WHERE conv = ?", group);
    }
    EXPECT_TRUE(operations::rename_group(cleo, group, "Free").wait());
    EXPECT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, group); }));
    EXPECT_TRUE(operations::set_member_role(ben, group, ada.account(), true).wait());
    EXPECT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, group); }));
    EXPECT_EQ(views::group_summary(ben.messenger(), group)->my_role, GroupRole::Owner);
    EXPECT_FALSE(operations::rename_group(cleo, group, "Mine").wait());
}

TEST_F(GroupTest, WhoMissedItsPhotoGetsItFromAnotherMember) {
    start_all();
    const auto group = form_group({&ben, &cleo});
    ASSERT_TRUE(operations::set_group_photo(ada, group, png()).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo}, group); }));
    ada->stop();
    cleo->stop();
    run(cleo, "DELETE FROM profilePhoto");
    start(cleo);
    EXPECT_TRUE(eventually([&] { return agree({&ben, &cleo}, group); }));
}

/// Ben and Cleo only know each other's keys from groups, and one of these names wrong ones.
TEST_F(GroupTest, AWrongKeyInOneGroupKeepsNoPhotoFromArriving) {
    start_all();
    for (int i = 0; i < 2; ++i)
        form_group({&ben, &cleo});
    const std::vector pairs{std::pair(&ben, &cleo), std::pair(&cleo, &ben)};
    for (const auto& [user, other] : pairs)
        run(*user,
            "UPDATE member SET ik = randomblob(32) WHERE rowid = "
            "(SELECT min(rowid) FROM member WHERE account = ?)",
            other->account());
    ASSERT_TRUE(operations::set_photo(ben, png()).wait());
    EXPECT_TRUE(eventually([&] { return views::photo(cleo.messenger(), ben.account()).has_value(); }));
    MyStatus busy;
    busy.state = StatusState::Dnd;
    ASSERT_TRUE(operations::set_status(cleo, busy).wait());
    EXPECT_TRUE(eventually([&] {
        const auto status = ben->state().presence.status_of(cleo.account());
        return status && status->state == StatusState::Dnd;
    }));
    // Now they know better, and so do their groups.
    for (const auto& [user, other] : pairs)
        EXPECT_EQ(
            user->find<Bytes>("SELECT DISTINCT ik FROM member WHERE account = ?", other->account()).size(),
            1);
}

/// Cleo doesn't know Ben, who adds her to his group.
struct InvitationTest : GroupTest {
    std::string group;

    InvitationTest() {
        start_all();
        group = form_group({&ben});
        EXPECT_TRUE(operations::set_member_role(ada, group, ben.account(), true).wait());
        EXPECT_TRUE(operations::set_group_photo(ada, group, png()).wait());
        EXPECT_TRUE(eventually([&] { return agree({&ada, &ben}, group); }));
        const auto& key = cleo->state().identity.x25519_public();
        const ContactRow contact{.account = cleo.account(),
                                 .ik = {key.begin(), key.end()},
                                 .name = "Cleo",
                                 .state = ContactState::Active};
        EXPECT_TRUE(ben->state().store->write([&](sqlite::Connection& db) { return contact.insert(db); }));
        EXPECT_TRUE(operations::add_members(ben, group, {cleo.account()}).wait());
        EXPECT_TRUE(eventually([&] { return !invites().empty(); }));
    }
    std::vector<GroupSummary> invites() const { return views::group_invites(cleo.messenger()).value(); }
};

TEST_F(InvitationTest, ShowsTheGroupAndNothingThatIsSaidThere) {
    const auto invite = invites().front();
    EXPECT_EQ(invite.title, "Club");
    EXPECT_EQ(invite.invited_by, ben.account());
    EXPECT_EQ(invite.inviter_name, "Ben");
    EXPECT_EQ(invite.member_count, 3);
    EXPECT_TRUE(invite.has_photo);
    EXPECT_FALSE(invite.can_manage);
    const auto told = cleo.expect<events::MessageArrived>();
    EXPECT_EQ(told.body, "Invited you to Club");
    EXPECT_TRUE(told.request);

    write(ada, group, "secret");
    EXPECT_TRUE(operations::rename_group(ada, group, "Walkers").wait());
    EXPECT_TRUE(eventually([&] { return invites().front().title == "Walkers"; }));
    EXPECT_THAT(texts_of(cleo, group), IsEmpty());
    for (const auto& chat : views::chat_list(cleo.messenger()).value())
        EXPECT_NE(chat.id, group);

    EXPECT_TRUE(operations::join_group(cleo, group).wait());
    EXPECT_TRUE(eventually([&] { return texts_of(cleo, group) == std::vector<std::string>{"secret"}; }));
    EXPECT_TRUE(agree({&ada, &ben, &cleo}, group));
    EXPECT_EQ(operations::join_group(cleo, group).wait().error(), MessengerError::UnknownConversation);
}

TEST_F(InvitationTest, CanBeDeclined) {
    EXPECT_TRUE(operations::decline_invite(cleo, group).wait());
    EXPECT_THAT(invites(), IsEmpty());
    EXPECT_TRUE(eventually([&] { return views::group_members(ada.messenger(), group)->size() == 2; }));
    EXPECT_TRUE(eventually([&] { return std::ranges::count(lines_of(ada, group), "Cleo left") == 1; }));
    EXPECT_EQ(operations::decline_invite(cleo, "g:none").wait().error(), MessengerError::UnknownConversation);
}

/// The server is told whom the user knows, and disconnects after a frame that is too large.
TEST_F(GroupTest, NobodyKeepsOthersOfflineByThePeopleTheyList) {
    start(ada);
    start(ben);
    ASSERT_TRUE(eventually([&] { return ada->state().presence.is_online(ben.account()); }));
    for (int group = 0; group < 3; ++group) {
        auto record = ada->state().envelope(EnvelopeType::Conv);
        record.conv = fmt::format("g:{}", group);
        record.members.emplace();
        for (auto* user : {&ada, &ben})
            record.members->push_back(
                {.account = user->account(),
                 .ik = b64url((*user)->state().identity.x25519_public()),
                 .name = {},
                 .role = user == &ada ? std::optional<std::string>("owner") : std::nullopt,
                 .added_at = {}});
        for (int i = 0; i < 98; ++i)
            record.members->push_back(
                {.account = std::string(5000, static_cast<char>('a' + group)) + std::to_string(i),
                 .ik = b64url(Bytes(32)),
                 .name = {},
                 .role = {},
                 .added_at = {}});
        send_now(ada->state(), ben.account(), record, "msg");
        ASSERT_TRUE(eventually([&] { return is_in(ben, *record.conv); }));
    }
    ben->stop();
    start(ben);
    EXPECT_TRUE(eventually([&] { return ben->state().presence.is_online(ada.account()); }));
}

TEST_F(InvitationTest, DecliningOneKeepsWhatTheUserHasOfThatGroup) {
    EXPECT_TRUE(operations::join_group(cleo, group).wait());
    write(cleo, group, "mine");
    EXPECT_TRUE(operations::leave_group(cleo, group).wait());
    ASSERT_TRUE(eventually([&] { return views::group_members(ben.messenger(), group)->size() == 2; }));
    ASSERT_TRUE(operations::add_members(ben, group, {cleo.account()}).wait());
    ASSERT_TRUE(eventually([&] { return !invites().empty(); }));
    EXPECT_TRUE(operations::decline_invite(cleo, group).wait());
    EXPECT_FALSE(views::chat_entry(cleo.messenger(), group)->invite) << "it would be in no list of chats";
    EXPECT_TRUE(views::group_summary(cleo.messenger(), group)->left);
}

TEST_F(GroupTest, TheEarliestAdminFollowsAnOwnerWhoLeaves) {
    start_all();
    const auto group = form_group({&ben, &cleo, &dan});
    for (const auto* admin : {&cleo, &dan})
        ASSERT_TRUE(operations::set_member_role(ada, group, admin->account(), true).wait());
    ASSERT_TRUE(eventually([&] { return agree({&ada, &ben, &cleo, &dan}, group); }));
    ASSERT_TRUE(operations::leave_group(ada, group).wait());
    const auto& heir = cleo.account() < dan.account() ? cleo : dan;
    EXPECT_TRUE(eventually([&] {
        return views::group_members(ben.messenger(), group)->size() == 3 && agree({&ben, &cleo, &dan}, group);
    }));
    EXPECT_EQ(views::group_summary(heir.messenger(), group)->my_role, GroupRole::Owner);
    EXPECT_THAT(lines_of(heir, group), Contains("You own the group now"));
    EXPECT_THAT(lines_of(ada, group), Contains("You left"));
    EXPECT_FALSE(is_in(ada, group));
}

} // namespace
} // namespace velmo
