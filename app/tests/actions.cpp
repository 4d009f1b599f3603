#include "app/tests/stage.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(Actions, WorkWhereverTheFocusIsUnlessADialogLiesOverTheirItem) {
    Stage stage(R"(
        Item {
            objectName: "home"
            property string log
            property bool blocked: false
            anchors.fill: parent
            TextField { objectName: "field"; focus: true }
            ActionHandler { action: ActionHandler.QuickSwitch; onTriggered: home.log += "outer " }
            ActionHandler {
                action: ActionHandler.AnswerCall
                whenCovered: true
                onTriggered: home.log += "answer "
            }
            Item {
                ActionHandler {
                    action: ActionHandler.QuickSwitch
                    enabled: !home.blocked
                    onTriggered: home.log += "inner "
                }
            }
            id: home
            ConfirmDialog { objectName: "dialog"; id: dialog; title: "Sure?"; message: "Yes?"; confirmText: "Yes" }
            function open() { dialog.open(); }
        })");
    const auto press = [&] { stage.hand().press_key(Qt::Key_K, Qt::ControlModifier); };
    stage.click("field");
    stage.hand().type("text");
    press();
    stage.element("home").setProperty("blocked", true);
    press();
    EXPECT_EQ(stage.value("home", "log"), "inner outer ");
    EXPECT_EQ(stage.value("field", "text"), "text") << "where the same key cuts the line";

    QMetaObject::invokeMethod(&stage.element("home"), "open");
    stage.wait_until([&] { return stage.shows("dialog-confirm"); });
    press();
    EXPECT_EQ(stage.value("home", "log"), "inner outer ");
    stage.hand().press_key(Qt::Key_A, Qt::ControlModifier | Qt::ShiftModifier);
    EXPECT_EQ(stage.value("home", "log"), "inner outer answer ");
}

} // namespace velmo
