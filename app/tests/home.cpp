#include "app/tests/account.h"
#include "app/tests/stage.h"
#include "app/ui/theme.h"

#include <gtest/gtest.h>

namespace velmo {
namespace {

Stage show(Account& account) {
    return Stage::of_window("MainWindow", {{"shell", QVariant::fromValue(&account.shell())}});
}

} // namespace

TEST(Home, LooksFinishedInLightAndDark) {
    Account account;
    account.add_chat({.name = "Bob Marsh", .preview = "See you at eight", .unread = 2});
    account.add_chat({.name = "<b>Eve</b> <img src=x>", .preview = "A\n\nB", .unread = 1200, .muted = true});
    account.add_chat({.name = "Ünal 👩‍🚀 with a name that is far too long for a row", .preview = "🎉🎉"});
    account.add_chat({.name = "שרה כהן", .preview = "שלום, מה שלומך?", .unread = 12, .days_ago = 1});
    for (int i = 0; i < 20; ++i)
        account.add_chat({.name = "Contact " + std::to_string(i), .preview = "Hello", .days_ago = 40});
    account.add_person("Zoë", "request");
    account.open();
    Stage stage = show(account);
    stage.expect_accessible();
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        const QString colours = dark ? "-dark" : "-light";
        stage.picture("home" + colours);
        stage.click("my-status");
        stage.picture("status-menu" + colours);
        stage.expect_accessible();
        stage.hand().press_key(Qt::Key_Escape);
    }
    theme().set_dark(false);
}

TEST(Home, TheChatListIsWorkedByKeyboard) {
    Account account;
    for (int i = 0; i < 40; ++i)
        account.add_chat({.name = "Contact " + std::to_string(i)});
    account.open();
    Stage stage = show(account);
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
    press(Qt::Key_Return);
    EXPECT_EQ(account.home().chat(), "chat-9");
}

} // namespace velmo
