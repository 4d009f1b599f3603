#include "app/home/chat_rows.h"
#include "app/tests/stage.h"
#include "app/tests/test_account.h"
#include "app/ui/theme.h"
#include "core/try.h"
#include "messenger/chats.h"
#include "messenger/engine/state.h"

#include <QCoreApplication>
#include <QDateTime>
#include <QElapsedTimer>
#include <gtest/gtest.h>

namespace velmo {

/// Messages and statuses can arrive while the window is opening.
TEST(SidebarRow, ArrangesMarksThatAppearWhileTheWindowOpens) {
    Stage stage(R"(Item {
        objectName: "place"
        anchors.fill: parent
        property var chat: ({ chat: "a", heading: "", title: "Ann", line: "Hello", time: "12:12", emoji: "",
                              identity: "x", contact: "", presence: 0, unread: 0, mentions: 0, muted: false,
                              secret: false, talking: 0, spoken: "" })
        function open() {
            chat = Object.assign({}, chat, { mentions: 1 });
            row.width = 300;
        }
        SidebarRow { id: row; width: 0; selected: false; item: parent.chat }
    })");
    QMetaObject::invokeMethod(&stage.element("place"), "open");
    stage.picture("sidebar-row");
    EXPECT_GT(stage.element("at-a").mapToScene({}).x(), 200);
}

TEST(Home, IsPicturedAndAccessible) {
    Account account;
    account.add_chat({.name = "Bob Marsh", .preview = "See you at eight", .unread = 2});
    account.add_chat({.name = "<b>Eve</b> <img src=x>", .preview = "A\n\nB", .unread = 1200, .muted = true});
    account.add_chat(
        {.name = "Ünal 👩‍🚀 with a name that is far too long for a row", .preview = "🎉"});
    account.add_chat({.name = "שרה כהן", .preview = "שלום, מה שלומך?", .unread = 12, .days_ago = 1});
    for (int i = 0; i < 20; ++i)
        account.add_chat({.name = "Contact " + std::to_string(i), .preview = "Hello", .days_ago = 40});
    account.add_person("Zoë", ContactState::Request);
    account.add_person("Zadie", ContactState::Active);
    account.open();
    Stage stage = account.show();
    const auto look = [&](const QString& name) {
        stage.picture(name + (theme().is_dark() ? "-dark" : "-light"));
        stage.expect_accessible();
    };
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage.window().resize(1000, 680);
        look("home");
        stage.click("my-status");
        look("status-menu");
        stage.hand().press_key(Qt::Key_Escape);
        stage.click("conv-chat-2", Qt::RightButton);
        look("chat-menu");
        stage.click("delete-contact");
        stage.wait_until([&] { return stage.focus() == "dialog-confirm"; });
        look("delete-contact");
        stage.hand().press_key(Qt::Key_Escape);
        stage.wait_until([&] { return !stage.shows("dialog-confirm"); });
        stage.hand().press_key(Qt::Key_K, Qt::ControlModifier);
        look("switcher");
        stage.hand().type("za");
        stage.window().resize(720, 460);
        look("switcher-small");
        stage.hand().press_key(Qt::Key_Escape);
        look("home-small");
    }
    theme().set_dark(false);
}

TEST(Home, AsksANewUserForTheirName) {
    Account account("");
    account.open();
    Stage stage = account.show();
    stage.expect_accessible();
    EXPECT_EQ(stage.focus(), "name");
    stage.picture("onboarding");
    stage.window().resize(720, 460);
    stage.picture("onboarding-small");
    EXPECT_GE(middle_of(stage.element("continue")).y(), 0);
    EXPECT_LE(middle_of(stage.element("continue")).y(), 440);
    stage.hand().press_key(Qt::Key_K, Qt::ControlModifier);
    stage.hand().type(" \u200F"); // as it comes along with a name that was copied
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage.value("continue", "enabled"), false);
    stage.hand().type("Ada ");
    stage.hand().press_key(Qt::Key_Return);
    stage.wait_until([&] { return stage.shows("empty-add"); });
    EXPECT_EQ(account.app().my_name(), "Ada");
    stage.picture("home-empty");
    stage.expect_accessible();
}

TEST(Home, TheChatListIsWorkedByKeyboard) {
    Account account;
    for (int i = 0; i < 40; ++i)
        account.add_chat({.name = "Contact " + std::to_string(i)});
    account.open();
    Stage stage = account.show();
    const auto press = [&](Qt::Key key) { stage.hand().press_key(key); };
    while (!stage.focus().startsWith("conv-"))
        press(Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "conv-chat-1");
    press(Qt::Key_Down);
    EXPECT_EQ(stage.focus(), "conv-chat-2");
    press(Qt::Key_End);
    EXPECT_EQ(stage.focus(), "conv-chat-40");
    EXPECT_LT(middle_of(stage.element("conv-chat-40")).y(), 680);
    stage.picture("chat-list-end");
    press(Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "settings");
    stage.hand().press_key(Qt::Key_Backtab, Qt::ShiftModifier);
    EXPECT_EQ(stage.focus(), "conv-chat-40");
    press(Qt::Key_Home);
    press(Qt::Key_PageDown);
    press(Qt::Key_Up);
    const QString chosen = stage.focus(); // how many rows are a page depends on the notices above them
    EXPECT_GT(chosen.section('-', -1).toInt(), 5);
    press(Qt::Key_Return);
    EXPECT_EQ("conv-" + account.home().chat(), chosen);
    const QString composer = stage.focus();
    EXPECT_FALSE(composer.startsWith("conv-"));
    stage.hand().press_key(Qt::Key_K, Qt::ControlModifier);
    EXPECT_EQ(stage.focus(), "qs-input");
    press(Qt::Key_Escape);
    EXPECT_EQ(stage.focus(), composer);
}

TEST(Home, TheChatListStaysWhereItIsWhileChatsMove) {
    Account account;
    for (int i = 0; i < 60; ++i)
        account.add_chat({.name = "Contact " + std::to_string(i)});
    account.open();
    Stage stage = account.show();
    std::int64_t latest = QDateTime::currentMSecsSinceEpoch();
    const auto receive = [&](int number) {
        const auto id = "chat-" + std::to_string(number);
        account.write([&](sqlite::Connection& db) -> sqlite::Result<void> {
            TRY(db.run("UPDATE conversation SET lastTs = ? WHERE id = ?", ++latest, id));
            return {};
        });
        account.app().messenger().state().emit(events::ConversationChanged{id});
        stage.wait_until([&] { return account.home().chat_rows()->rows().front().chat.toStdString() == id; });
        stage.picture();
    };
    const auto top_of = [&](const QString& row) { return stage.element(row).mapToScene({0, 0}).y(); };

    const qreal highest = top_of("conv-chat-1");
    stage.wait_until([&] { return stage.shows("link-state"); });
    stage.picture();
    const qreal first = top_of("conv-chat-1");
    EXPECT_GT(first, highest) << "the server is missed, but not at once";
    for (const int number : {60, 30, 5, 5, 2, 60}) {
        receive(number);
        EXPECT_EQ(top_of("conv-chat-" + QString::number(number)), first) << "the latest chat can't be seen";
    }
    stage.hand().turn_wheel({150, 400}, -1200);
    stage.wait_until([&] { return !stage.shows("conv-chat-60"); });
    QElapsedTimer rest;
    rest.start();
    stage.wait_until([&] { return rest.elapsed() > 200; });
    stage.picture("scrolled");
    const qreal place = top_of("conv-chat-20");
    for (const int number : {59, 1, 58, 40, 41, 3}) {
        receive(number);
        EXPECT_EQ(top_of("conv-chat-20"), place) << number;
    }
    // The list scrolls to the chat that the user opens.
    account.home().openChat("chat-57");
    stage.wait_until([&] { return stage.shows("conv-chat-57"); });
    EXPECT_GE(top_of("conv-chat-57"), first);
    EXPECT_LT(top_of("conv-chat-57"), 600);
}

TEST(Home, TheSidebarIsAsWideAsTheUserWantsIt) {
    Account account;
    account.open();
    Stage stage = account.show();
    const auto edge = [&] { return middle_of(stage.element("sidebar-edge")); };
    EXPECT_EQ(edge().x(), 300);
    const std::pair<qreal, qreal> cases[] = {{350, 350}, {900, 520}, {10, 230}};
    for (const auto& [target, width] : cases) {
        stage.hand().drag(edge(), {target, 300});
        stage.picture();
        EXPECT_EQ(edge().x(), width);
        EXPECT_EQ(account.settings().prefs().sidebar, width);
    }
    while (stage.focus() != "sidebar-edge")
        stage.hand().press_key(Qt::Key_Tab);
    for (int i = 0; i < 20; ++i)
        stage.hand().press_key(Qt::Key_Right);
    EXPECT_EQ(account.settings().prefs().sidebar, 520);
    // In a smaller window, the sidebar shrinks to leave room for the chat.
    stage.window().resize(720, 460);
    stage.picture();
    EXPECT_EQ(edge().x(), 300);
    stage.hand().drag(edge(), {260, 300});
    stage.picture();
    EXPECT_EQ(edge().x(), 260);
}

TEST(Home, MenusChangeTheStatusAndTheChat) {
    Account account;
    account.add_chat({.name = "Bob"});
    account.open();
    Stage stage = account.show();
    const auto press = [&](std::initializer_list<Qt::Key> keys) {
        for (const Qt::Key key : keys)
            stage.hand().press_key(key);
    };
    while (stage.focus() != "my-status")
        press({Qt::Key_Tab});
    press({Qt::Key_Return});
    stage.wait_until([&] { return stage.shows("status-dnd"); });
    press({Qt::Key_Down, Qt::Key_Down, Qt::Key_Down, Qt::Key_Right});
    stage.wait_until([&] { return stage.shows("status-dnd-60"); });
    stage.picture("status-times");
    stage.expect_accessible();
    press({Qt::Key_Down, Qt::Key_Return});
    stage.wait_until([&] { return account.app().my_state() == PresenceDot::DoNotDisturb; });
    const auto left = *account.app().my_status().state_until - QDateTime::currentMSecsSinceEpoch();
    EXPECT_NEAR(static_cast<double>(left), 3'600'000, 60'000);

    while (stage.focus() != "conv-chat-1")
        press({Qt::Key_Tab});
    press({Qt::Key_Menu});
    stage.wait_until([&] { return stage.shows("mute"); });
    press({Qt::Key_Down, Qt::Key_Return});
    stage.wait_until([&] { return account.app().chats().front().muted; });
    stage.hand().press_key(Qt::Key_F10, Qt::ShiftModifier);
    stage.wait_until([&] { return stage.shows("delete-chat"); });
    press({Qt::Key_Down, Qt::Key_Down, Qt::Key_Return});
    stage.wait_until([&] { return stage.focus() == "dialog-confirm"; });
    press({Qt::Key_Return});
    stage.wait_until([&] { return account.app().chats().empty() && !stage.shows("dialog-confirm"); });
}

TEST(Home, OtherShortcutsLeaveTheKeyboardInTheQuickSwitcher) {
    Account account;
    account.add_chat({.name = "Bob"});
    account.open();
    Stage stage = account.show();
    account.home().openChat("chat-1");
    for (const Qt::Key key : {Qt::Key_K, Qt::Key_F, Qt::Key_G})
        stage.hand().press_key(key, Qt::ControlModifier);
    stage.hand().type("bo");
    EXPECT_EQ(stage.focus(), "qs-input");
    EXPECT_EQ(stage.value("qs-input", "text"), "bo");
}

TEST(Home, TheFirstTabLeadsIntoThePageThatOpened) {
    Account account;
    account.add_chat({.name = "Bob"});
    account.open();
    Stage stage = account.show();
    stage.click("settings");
    stage.hand().press_key(Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "settings-done");
}

TEST(Home, GoesBackToTheChatUnderAPage) {
    Account account;
    account.add_chat({.name = "Bob"});
    account.add_chat({.name = "Eve"});
    account.open();
    Home& home = account.home();
    home.openChat("chat-1");
    home.openPage(Home::Settings);
    home.openPage(Home::Contacts);
    EXPECT_EQ(home.visible_chat(), "");
    home.togglePage(Home::Contacts);
    EXPECT_EQ(home.visible_chat(), "chat-1");
    home.openPage(Home::Requests);
    home.openChat("chat-2");
    EXPECT_EQ(home.page(), Home::NoPage);

    // The chat opens again at the next start, unless it has been deleted.
    account.close();
    account.open();
    EXPECT_EQ(account.home().chat(), "chat-2");
    account.home().openPage(Home::Info);
    operations::delete_chat(account.app().messenger(), "chat-2");
    while (account.app().chats().size() > 1)
        QCoreApplication::processEvents();
    EXPECT_EQ(account.home().page(), Home::NoPage) << "which told about the chat";
    EXPECT_EQ(account.home().visible_chat(), "");
    account.close();
    account.open();
    EXPECT_EQ(account.home().chat(), "");
}

} // namespace velmo
