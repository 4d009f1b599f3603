#include "app/home/chat_rows.h"
#include "app/tests/group_meeting.h"
#include "app/tests/sample_files.h"
#include "app/ui/theme.h"

#include <QDeadlineTimer>

namespace velmo {
namespace {

struct GroupPages : GroupMeeting {
    static QString id(const char* element, const User& user) {
        return element + QString::fromStdString(user.account());
    }
    static void press(Stage& stage, std::initializer_list<Qt::Key> keys) {
        for (const auto key : keys) {
            stage.hand().press_key(key);
            stage.picture();
        }
    }
};

} // namespace

TEST_F(GroupPages, AGroupIsMadeByKeyboardAlone) {
    Stage stage = show();
    ada.home().openPage(Home::NewGroup);
    stage.picture();
    ASSERT_EQ(stage.focus(), "group-name");
    stage.hand().type(" Club ");
    press(stage, {Qt::Key_Return});
    EXPECT_EQ(ada.home().page(), Home::NewGroup) << "nobody is in it yet";

    press(stage, {Qt::Key_Tab});
    ASSERT_EQ(stage.focus(), id("member-", ben));
    press(stage, {Qt::Key_Return, Qt::Key_Down, Qt::Key_Return, Qt::Key_Tab});
    EXPECT_EQ(stage.focus(), "history");
    press(stage, {Qt::Key_Backtab});
    EXPECT_EQ(stage.focus(), id("member-", cleo));
    press(stage, {Qt::Key_Tab, Qt::Key_Tab});
    EXPECT_EQ(stage.focus(), "sidebar-edge");
    stage.picture("new-group");
    stage.expect_accessible();
    stage.click("group-create");
    stage.wait_until([&] { return ada.home().page() == Home::NoPage && !ada.home().chat().isEmpty(); });

    const auto group = views::group_summary(here(), ada.home().chat().toStdString());
    ASSERT_TRUE(group);
    EXPECT_EQ(group->title, "Club");
    EXPECT_EQ(group->member_count, 3);
    stage.wait_until([&] { return stage.value("chat-status", "text") == "3 members · 3 online"; });
}

/// Contacts who are deleted while selected must leave the selection: the user couldn't deselect them any
/// more, and the group couldn't be created with them.
TEST_F(GroupPages, WhoeverIsDeletedMeanwhileIsntChosenAnyMore) {
    Stage stage = show();
    ada.home().openPage(Home::NewGroup);
    stage.wait_until([&] { return stage.shows(id("member-", cleo)); });
    stage.click(id("member-", ben));
    stage.click(id("member-", cleo));
    stage.click("group-name");
    stage.hand().type("Club");
    ASSERT_TRUE(operations::delete_contact(here(), cleo.account()).wait());
    stage.wait_until([&] { return !stage.shows(id("member-", cleo)); });
    stage.click("group-create");
    stage.wait_until([&] { return !ada.home().chat().isEmpty(); });
    EXPECT_EQ(views::group_summary(here(), ada.home().chat().toStdString())->member_count, 2);
}

TEST_F(GroupPages, TheOwnerChangesTheGroupOnItsPage) {
    const auto group = form_group();
    Stage stage = show();
    stage.window().resize(1000, 1300); // makes room for the whole page
    const auto now = [&] { return views::group_summary(here(), group).value(); };
    const auto role_of = [&](const User& user) {
        for (const GroupMember& member : views::group_members(here(), group).value())
            if (member.account == user.account())
                return member.role;
        return GroupRole::Member;
    };
    stage.click("chat-title");
    ASSERT_TRUE(stage.shows("group-info-page"));
    stage.expect_accessible();
    stage.picture("group-info");

    // The list of members is a single tab stop; the arrow keys move between members.
    stage.element("add-members").forceActiveFocus(Qt::TabFocusReason);
    press(stage, {Qt::Key_Tab});
    EXPECT_EQ(stage.focus(), id("member-menu-", ben));
    press(stage, {Qt::Key_Down});
    EXPECT_EQ(stage.focus(), id("member-menu-", cleo));
    press(stage, {Qt::Key_Up, Qt::Key_Up, Qt::Key_Return, Qt::Key_Down, Qt::Key_Return});
    stage.wait_until([&] { return role_of(ben) == GroupRole::Admin; });
    stage.click(id("member-menu-", cleo));
    stage.click("member-remove");
    EXPECT_EQ(stage.value("dialog-title", "text"), "Remove Cleo?");
    stage.click("dialog-confirm");
    stage.wait_until([&] { return now().member_count == 2 && !stage.shows("dialog-confirm"); });

    stage.click("add-members");
    stage.wait_until([&] { return stage.shows(id("pick-", cleo)); });
    EXPECT_FALSE(stage.shows(id("pick-", ben))) << "he is there already";
    stage.click(id("pick-", cleo));
    stage.picture("add-members");
    stage.expect_accessible();
    stage.click("picker-done");
    stage.wait_until([&] { return now().member_count == 3; });

    stage.click("group-history");
    stage.wait_until([&] { return !now().history; });
    stage.click("group-timer-1");
    stage.wait_until([&] { return !now().history && now().timer == 3600; });

    ASSERT_TRUE(
        eventually_here([&] { return operations::rename_group(ben, group, "Walkers").wait().has_value(); }));
    stage.wait_until([&] { return stage.value("group-title", "text") == "Walkers"; });
    EXPECT_EQ(stage.value("group-name", "text"), "Walkers") << "the old name would undo that";
    stage.click("group-name");
    stage.hand().press_key(Qt::Key_A, Qt::ControlModifier);
    stage.hand().type("Choir ");
    stage.click("group-info-done");
    EXPECT_EQ(ada.home().page(), Home::NoPage);
    stage.wait_until([&] { return stage.value("chat-title", "text") == "Choir"; });
    stage.picture("group-chat");
}

/// The group's chat shows who is typing. A new member gets the earlier messages.
TEST_F(GroupPages, TheChatTellsWhoIsTypingAndWhatIsCaughtUp) {
    const auto group = operations::create_group(ben, "Band", {cleo.account()}).wait().value();
    for (const char* text : {"one", "two", "three"})
        ASSERT_TRUE(operations::send_text(ben, group, {.text = text}).wait());
    Stage stage = show();
    // Opens the chat as soon as catching up begins: it is soon over, and the line about it shows only
    // briefly.
    QObject::connect(
        &ada.app(), &AppModel::syncChanged, &ada.home(),
        [&](const QString& chat) { ada.home().openChat(chat); }, Qt::SingleShotConnection);
    ASSERT_TRUE(operations::add_members(ben, group, {ada_account()}).wait());
    stage.wait_until([&] {
        return stage.shows("sync-line") &&
               stage.value("sync-line", "text").toString().startsWith("Caught up · ");
    });
    stage.picture("caught-up");
    EXPECT_EQ(chat_of(stage).failureText("offline"), "Somebody is offline.") << "not the group";

    const auto line_in_sidebar = [&] {
        const auto rows = ada.home().chat_rows()->rows();
        const auto row = std::ranges::find(rows, QString::fromStdString(group), &ChatRow::chat);
        return row == rows.end() ? QString() : row->line;
    };
    const auto wait_while_typing = [&](std::initializer_list<User*> people, const QStringList& lines) {
        QDeadlineTimer sign_lasts(0);
        stage.wait_until([&] {
            if (sign_lasts.hasExpired()) {
                for (User* person : people)
                    operations::send_typing(*person, group);
                sign_lasts.setRemainingTime(3000);
            }
            return lines.contains(line_in_sidebar());
        });
    };
    wait_while_typing({&ben}, {"Ben is typing…"});
    EXPECT_EQ(stage.value("chat-status", "text"), "Ben is typing…");
    wait_while_typing({&ben, &cleo}, {"Ben, Cleo typing…", "Cleo, Ben typing…"});
}

TEST_F(GroupPages, ThePageOfFilesTellsWhereEachIs) {
    const auto group = form_group();
    Stage stage = show();
    stage.window().resize(1000, 1300); // makes room for the whole page
    stage.click("chat-title");
    stage.click("group-files");
    EXPECT_TRUE(stage.shows("group-files-page"));
    stage.picture("group-files-none");
    stage.hand().press_key(Qt::Key_Escape);
    EXPECT_TRUE(stage.shows("group-info-page"));

    const auto send = [&](Messenger& messenger, const char* name, const Bytes& content) {
        ASSERT_TRUE(operations::send_file(messenger, group, {.content = content, .name = name}).wait());
    };
    send(here(), "Sunset with a name that is far too long for a row, however wide.jpg",
         sample_photo({640, 480}));
    send(ben, "שלום.txt", Bytes(3000, 7));
    stage.click("group-files");
    const auto files = [&] { return stage.element("group-files-page-list").property("count").toInt(); };
    stage.wait_until([&] { return files() == 2; });
    const auto all_here = [&] {
        const auto messages = views::messages_with_files(here(), group, 10).value();
        return std::ranges::all_of(messages, [](const auto& message) {
            return message.file->state == FileState::Saved || message.file->state == FileState::Complete;
        });
    };
    stage.wait_until(all_here);
    stage.expect_accessible();
    stage.picture("group-files");
    stage.click("files-done");
    EXPECT_TRUE(stage.shows("group-info-page"));
}

TEST_F(GroupPages, ASecretChatHasATimerOfItsOwn) {
    Stage stage = show();
    stage.click("new");
    stage.click("new-secret-chat");
    stage.wait_until([&] { return stage.shows(id("pick-", ben)); });
    stage.click(id("pick-", ben));
    const auto chat = [&] { return ada.app().chat(ada.home().chat().toStdString()); };
    stage.wait_until([&] { return chat() && ada.home().page() == Home::NoPage; });
    EXPECT_EQ(chat()->kind, ChatKind::Secret);
    stage.click("attach");
    EXPECT_EQ(stage.value("attach-poll", "enabled"), false) << "there are no polls in secret chats";
    stage.hand().press_key(Qt::Key_Escape);
    stage.click("chat-title");
    EXPECT_TRUE(stage.shows("info-secret"));
    stage.click("secret-timer-2");
    ASSERT_TRUE(eventually_here([&] {
        const auto bens = views::chat_entry(ben.messenger(), ada.home().chat().toStdString());
        return bens && bens->timer == 86400;
    }));
    stage.expect_accessible();
    stage.picture("secret-info");
    stage.click("info-done");
    stage.picture("secret-chat");
}

/// Uses the kinds of names that occur in practice.
TEST_F(GroupPages, ArePicturedAndAccessibleWithUnusualNames) {
    const char* title =
        "משפחה 👩‍🚀 and a title that is far too long for any row that a window may have, "
        "however wide";
    ASSERT_TRUE(operations::set_name(ben, "שרה כהן").wait());
    ASSERT_TRUE(
        operations::set_name(cleo, "Ünal 👩‍🚀 with a name that is far too long for any row").wait());
    const auto group = form_group(title);
    ASSERT_TRUE(operations::send_text(ben, group, {.text = "@everyone שלום"}).wait());
    Stage stage = show();
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.window().resize(dark ? QSize(720, 460) : QSize(1000, 900));
        ada.home().closePage();
        stage.picture();
        stage.picture(dark ? "names-chat-dark" : "names-chat");
        for (const auto& [page, name] :
             {std::pair(Home::Info, "names-info"), {Home::NewGroup, "names-new"}}) {
            ada.home().openPage(page);
            stage.picture();
            stage.picture(QString(name) + (dark ? "-dark" : ""));
            stage.expect_accessible();
        }
    }
    theme().set_dark(false);
}

TEST_F(GroupPages, FormsCloseWhenTheUserIsRemoved) {
    const auto group = operations::create_group(ben, "Band", {ada_account()}).wait().value();
    Stage stage = show();
    stage.wait_until([&] { return ada.app().chat(group) != nullptr; });
    ada.home().openChat(QString::fromStdString(group));
    ChatView& view = chat_of(stage);
    view.openPollForm();
    stage.wait_until([&] { return stage.shows("poll-question"); });
    ASSERT_TRUE(operations::remove_member(ben, group, ada_account()).wait());
    stage.wait_until([&] { return view.group()->left(); });
    EXPECT_EQ(view.poll_form(), nullptr);
    EXPECT_TRUE(stage.shows("not-a-member"));
}

TEST_F(GroupPages, WhoeverLeavesCanOnlyRead) {
    form_group();
    Stage stage = show();
    stage.window().resize(1000, 1300);
    stage.click("chat-title");
    stage.click("leave-group");
    stage.click("dialog-confirm");
    stage.wait_until([&] { return !stage.shows("dialog-confirm") && !stage.shows("leave-group"); });
    stage.picture("left-group-info");
    stage.click("group-info-done");
    EXPECT_TRUE(stage.shows("not-a-member"));
    EXPECT_FALSE(stage.shows("composer"));
    EXPECT_EQ(stage.value("chat-status", "text"), "You're not in it any more");
    stage.picture("left-group");
}

/// When someone Ada doesn't know invites her to a group, she is asked first. Until she accepts, the group
/// isn't in her list of chats.
TEST_F(GroupPages, AnInvitationIsAnsweredAmongTheRequests) {
    ASSERT_TRUE(operations::delete_contact(here(), ben.account()).wait());
    const auto group = operations::create_group(ben, "Band", {ada_account()}).wait().value();
    Stage stage = show();
    stage.wait_until([&] { return !ada.app().invites().empty(); });
    EXPECT_EQ(ada.app().chat(group), nullptr);
    stage.wait_until([&] { return stage.shows("requests-row"); });
    stage.click("requests-row");
    const auto join = "join-" + QString::fromStdString(group);
    stage.wait_until([&] { return stage.shows(join); });
    stage.picture("invitation");
    stage.expect_accessible();
    stage.click(join);
    stage.wait_until([&] { return ada.home().chat().toStdString() == group; });
    EXPECT_EQ(ada.home().page(), Home::NoPage);
    EXPECT_TRUE(ada.app().invites().empty());
}

TEST_F(GroupPages, WhoeverIsBlockedForAnInvitationIsAlsoDeclined) {
    ASSERT_TRUE(operations::delete_contact(here(), ben.account()).wait());
    const auto group = operations::create_group(ben, "Band", {ada_account()}).wait().value();
    Stage stage = show();
    stage.wait_until([&] { return !ada.app().invites().empty(); });
    ada.home().openPage(Home::Requests);
    const auto block = "gblock-" + QString::fromStdString(group);
    stage.wait_until([&] { return stage.shows(block); });
    stage.click(block);
    ada.home().closePage(); // without waiting for the block
    stage.wait_until([&] { return ada.app().invites().empty(); });
    EXPECT_EQ(views::person(here(), ben.account())->state, ContactState::Blocked);
}

/// Until Ada answers the invitation, she can neither see the group's chat nor write to it.
TEST_F(GroupPages, AnInvitationBackIntoAGroupClosesItsChat) {
    const auto group = operations::create_group(ben, "Band", {ada_account()}).wait().value();
    Stage stage = show();
    stage.wait_until([&] { return ada.app().chat(group) != nullptr; });
    ada.home().openChat(QString::fromStdString(group));
    ASSERT_TRUE(operations::leave_group(here(), group).wait());
    stage.wait_until([&] { return stage.shows("not-a-member"); });
    ASSERT_TRUE(eventually_here([&] { return views::group_members(ben.messenger(), group)->size() == 1; }));
    ASSERT_TRUE(operations::delete_contact(here(), ben.account()).wait());
    ASSERT_TRUE(operations::add_members(ben, group, {ada_account()}).wait());
    stage.wait_until([&] { return ada.app().is_invitation(group); });
    EXPECT_EQ(ada.home().chat(), "");
}

} // namespace velmo
