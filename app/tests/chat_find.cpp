#include "app/chat/chat_find.h"

#include "app/tests/conversation.h"
#include "app/ui/theme.h"
#include "messenger/chats.h"
#include "messenger/messages.h"

#include <QInputMethodEvent>

#include <gmock/gmock.h>

namespace velmo {
namespace {

struct ChatFindTest : testing::Test, Conversation {
    /// Usable while no chat is open, unlike `view()`.
    ChatView& pane = view();

    QString outcome() { return stage().value("find-outcome", "text").toString(); }
    bool is_current(const std::string& message) { return pane.find()->current().toStdString() == message; }
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {}) { hand().press_key(key, modifiers); }
};

} // namespace

TEST_F(ChatFindTest, StepsThroughTheWholeChat) {
    const auto oldest = say("The Café at the corner");
    for (int i = 0; i < 200; ++i)
        operations::send_text(ada(), chat(), {.text = "Number " + std::to_string(i)}).wait().value();
    const auto middle = say("Another CAFE\u0301");
    const auto newest = say("cafeteria");
    // Reopens the chat, so that only the newest messages are loaded.
    pane.home().openChat({});
    pane.home().openChat(QString::fromStdString(chat()));
    ASSERT_FALSE(pane.messages()->row_of(oldest));

    press(Qt::Key_F, Qt::ControlModifier);
    hand().type("cafe");
    EXPECT_TRUE(is_current(newest));
    stage().wait_until([&] { return outcome() == "1 of 3"; });
    press(Qt::Key_Return);
    EXPECT_TRUE(is_current(middle));
    press(Qt::Key_Return);
    EXPECT_TRUE(is_current(oldest));
    row(oldest);

    // Only hits are highlighted, though the same letters occur in other messages.
    const auto marked = [&](const std::string& message) {
        row(message);
        return stage().value("text-" + QString::fromStdString(message), "query");
    };
    EXPECT_EQ(marked(oldest), "cafe");

    // A new message doesn't move the reader away from the current hit.
    operations::send_text(ben(), chat(), {.text = "cafe cafe"}).wait().value();
    stage().wait_until([&] { return outcome() == "4 of 4"; });
    EXPECT_TRUE(is_current(oldest));
    row(oldest);

    press(Qt::Key_G, Qt::ControlModifier);
    EXPECT_EQ(outcome(), "1 of 4");
    press(Qt::Key_G, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(outcome(), "4 of 4");

    hand().type(" nowhere");
    stage().wait_until([&] { return outcome() == "No results"; });
    press(Qt::Key_Escape);
    EXPECT_FALSE(stage().shows("find-input"));
    EXPECT_EQ(stage().focus(), "composer");
    EXPECT_EQ(pane.find()->query(), "");
}

/// The words that an input method composes are looked for, but they stay with the input method.
TEST_F(ChatFindTest, LooksForWhatIsBeingComposed) {
    const auto message = say("안녕하세요");
    press(Qt::Key_F, Qt::ControlModifier);
    for (const char* composed : {"ㅇ", "아", "안"}) {
        QInputMethodEvent event(composed, {});
        QCoreApplication::sendEvent(&stage().element("find-input"), &event);
        EXPECT_EQ(stage().value("find-input", "text"), "");
    }
    EXPECT_EQ(pane.find()->query(), "안");
    EXPECT_TRUE(is_current(message));
}

TEST_F(ChatFindTest, TheHeaderShowsWhoIsTyping) {
    const auto status = [&] { return stage().value("chat-status", "text").toString(); };
    stage().wait_until([&] { return pane.heading()->title() == "Ben"; });
    stage().wait_until([&] { return stage().shows("chat-status") && status() != "typing…"; });
    operations::send_typing(ben(), chat()).wait().value();
    stage().wait_until([&] { return status() == "typing…"; });
    hear("Here I am");
    stage().wait_until([&] { return status() != "typing…"; });

    press(Qt::Key_F, Qt::ControlModifier);
    hand().type("am");
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        stage().expect_accessible();
        stage().picture(dark ? "find-dark" : "find-light");
    }
    theme().set_dark(false);

    ben()->stop();
    stage().wait_until([&] { return !stage().shows("chat-status"); });
    stage().click("chat-title");
    EXPECT_EQ(pane.home().page(), Home::Info);
}

} // namespace velmo
