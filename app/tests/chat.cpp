#include "app/tests/conversation.h"

#include <QClipboard>
#include <QGuiApplication>

#include <gmock/gmock.h>

/// The open chat, used by mouse and keyboard.
namespace velmo {
namespace {

struct ChatTest : testing::Test, Conversation {};

QString named(const char* kind, const std::string& message) { return kind + QString::fromStdString(message); }

} // namespace

TEST_F(ChatTest, ShowsHowFarAMessageGot) {
    const auto said = say("Hello Ben");
    const auto progress = [&] { return row(said).property("item").value<ChatItem>(); };
    stage().wait_until([&] { return progress().progress() == "circle-check"; });
    ben()->mark_read(chat());
    stage().wait_until([&] { return progress().is_read(); });

    const auto heard = hear("Hello Ada");
    EXPECT_TRUE(eventually([&] { return bens(heard)->status == MessageStatus::Read; }));
}

TEST_F(ChatTest, ReactsByToolbarChipAndMenu) {
    const auto heard = hear("Shall we?");
    const auto reactions = [&] { return bens(heard)->reactions.size(); };
    const QString chip = named("re-", heard) + "-✅";

    hand().move_to(middle_of(row(heard)));
    stage().click(named("hr-", heard));
    stage().click(named("se-", heard) + "-✅");
    stage().wait_until([&] { return stage().shows(chip); });
    EXPECT_TRUE(eventually([&] { return reactions() == 1; }));
    stage().click(chip);
    stage().wait_until([&] { return !stage().shows(chip); });
    EXPECT_TRUE(eventually([&] { return reactions() == 0; }));

    stage().click(named("msg-", heard), Qt::RightButton);
    stage().click("me-1");
    stage().wait_until([&] { return stage().shows(named("re-", heard) + "-❤️"); });
    EXPECT_FALSE(stage().shows("menu-reply"));
}

TEST_F(ChatTest, WorksByKeyboardAlone) {
    const auto first = hear("First");
    const auto second = hear("Second");
    list().forceActiveFocus(Qt::TabFocusReason);
    hand().press_key(Qt::Key_Up);
    hand().press_key(Qt::Key_Return);
    stage().wait_until([&] { return stage().shows("menu-copy"); });
    // The reactions come first, and then: reply, copy.
    for (int i = 0; i < 3; ++i)
        hand().press_key(Qt::Key_Down);
    hand().press_key(Qt::Key_Return);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "First");
}

TEST_F(ChatTest, DeletesWhatIsPickedOut) {
    const auto heard = hear("Keep this");
    const auto one = say("One");
    const auto two = say("Two");
    stage().click(named("msg-", one), Qt::RightButton);
    stage().click("menu-select");
    stage().click(named("pick-", heard));
    stage().click(named("pick-", two));
    EXPECT_EQ(stage().value("sel-count", "text"), "3 selected");
    stage().click("sel-delete");
    EXPECT_FALSE(stage().shows("sel-delete-for-everyone"));
    hand().press_key(Qt::Key_Escape);

    stage().click(named("pick-", heard));
    stage().click("sel-delete");
    stage().click("sel-delete-for-everyone");
    stage().wait_until([&] { return !stage().shows(named("msg-", two)); });
    EXPECT_TRUE(eventually([&] { return !bens(one) && !bens(two); }));
    EXPECT_TRUE(stage().shows(named("msg-", heard)));
    EXPECT_FALSE(stage().shows("sel-cancel"));
}

} // namespace velmo
