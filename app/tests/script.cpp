#include "app/script/keystroke.h"
#include "app/tests/stage.h"

#include <QCoreApplication>
#include <QFocusEvent>
#include <gtest/gtest.h>

namespace velmo {

TEST(Keystroke, IsReadAsItIsWritten) {
    const std::tuple<const char*, Qt::Key, Qt::KeyboardModifiers, const char*> cases[] = {
        {"ctrl-k", Qt::Key_K, Qt::ControlModifier, ""},
        {"ctrl-shift-g", Qt::Key_G, Qt::ControlModifier | Qt::ShiftModifier, ""},
        {"a", Qt::Key_A, {}, "a"},
        {"shift-a", Qt::Key_A, Qt::ShiftModifier, "A"},
        {"-", Qt::Key_Minus, {}, "-"},
        {"ctrl--", Qt::Key_Minus, Qt::ControlModifier, ""},
        {"shift-tab", Qt::Key_Backtab, Qt::ShiftModifier, ""},
        {"enter", Qt::Key_Return, {}, ""},
        {"space", Qt::Key_Space, {}, " "},
    };
    for (const auto& [text, key, modifiers, writes] : cases) {
        const auto keystroke = parse_keystroke(text);
        ASSERT_TRUE(keystroke) << text;
        EXPECT_EQ(keystroke->key, key) << text;
        EXPECT_EQ(keystroke->modifiers, modifiers) << text;
        EXPECT_EQ(keystroke->text, writes) << text;
    }
    for (const char* text : {"", "ctrl-", "ctrl", "strg-k", "ctrl-kk", "Enter"})
        EXPECT_FALSE(parse_keystroke(text)) << text;
}

TEST(Hand, WritesWhetherOrNotTheWindowIsInFront) {
    Stage stage(R"(TextField { objectName: "field"; focus: true })");
    const QString text = "Ünal 👩‍🚀 שרה\u200f 1️⃣";
    QFocusEvent left(QEvent::FocusOut, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(&stage.window(), &left);
    stage.hand().type(text);
    EXPECT_EQ(stage.value("field", "text"), text);
}

} // namespace velmo
