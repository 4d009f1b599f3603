#include "app/tests/screen_reader.h"
#include "app/tests/stage.h"
#include "app/ui/avatar.h"
#include "app/ui/contrast.h"
#include "app/ui/press_guard.h"
#include "app/ui/theme.h"

#include <QAccessible>
#include <QPointingDevice>
#include <gtest/gtest.h>
#include <qpa/qwindowsysteminterface.h>

namespace velmo {

TEST(Avatar, TakesTwoLettersOrDigitsOfAnyScript) {
    const std::pair<const char*, const char*> cases[] = {
        {"Ann Lee", "AN"}, {"  (émile)", "ÉM"}, {"42nd", "42"}, {"שרה", "שר"},
        {"x", "X"},        {"🎉!", "?"},        {"", "?"},
    };
    for (const auto& [name, expected] : cases)
        EXPECT_EQ(initials(name), QString(expected)) << name;
}

TEST(Avatar, HasTheColourOfItsIdentity) {
    EXPECT_EQ(hue_of(""), 341);
    EXPECT_EQ(hue_of("a"), (5381 * 33 + 'a') % 360);
    // Long enough to overflow the 64-bit hash.
    EXPECT_EQ(hue_of("0123456789abcdef0123456789abcdef"), 1);
}

TEST(Ui, NamesCanBeReadInEveryColour) {
    for (const auto* palette : {&Palette::light(), &Palette::dark()}) {
        for (int hue = 0; hue < 360; ++hue) {
            const auto colour = QColor::fromHsl(hue, 133, 137);
            const QColor shown = readable(colour, palette->background);
            EXPECT_GE(contrast(shown, palette->background), 4.5) << hue;
            EXPECT_NEAR(shown.hslHue(), hue, 2);
        }
    }
}

TEST(Ui, KeysReachAndPressAButtonAndAClickLeavesTheCaret) {
    Stage stage(R"(
        Column {
            property int clicks: 0
            objectName: "column"
            TextField { objectName: "field"; focus: true }
            Button { objectName: "button"; text: "Add"; onClicked: parent.clicks++ }
        })");
    stage.click("field");
    stage.hand().type("Ann");
    stage.click("button");
    EXPECT_EQ(stage.focus(), "field");
    EXPECT_EQ(stage.value("field", "text"), "Ann");

    stage.hand().press_key(Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "button");
    stage.hand().press_key(Qt::Key_Return);
    stage.hand().press_key(Qt::Key_Space);
    EXPECT_EQ(stage.value("column", "clicks"), 3);
}

TEST(Ui, AHeldKeyActsOnceAndWritesOnAndOn) {
    Stage stage(R"(
        Column {
            id: log
            objectName: "log"
            property int clicks
            property int accepted
            Button { objectName: "button"; text: "OK"; onClicked: ++log.clicks }
            TextField { objectName: "field"; onAccepted: ++log.accepted }
            TextBox { name: "box"; width: 100; height: 100 }
        })");
    QObject guard;
    guard_presses(guard);
    // X11 reports a repeated key as a release and a press with the same timestamp.
    quint64 time = 1000;
    const auto hold = [&](const char* where, Qt::Key key, Qt::KeyboardModifiers modifiers, const char* text) {
        stage.element(where).forceActiveFocus(Qt::MouseFocusReason);
        for (int i = 0; i < 5; ++i) {
            for (const auto type : {QEvent::KeyPress, QEvent::KeyRelease}) {
                QKeyEvent event(type, key, modifiers, text);
                event.setTimestamp(time += type == QEvent::KeyPress ? 0 : 30);
                QCoreApplication::sendEvent(&stage.window(), &event);
            }
        }
        time += 1000;
    };
    hold("button", Qt::Key_Return, {}, "\r");
    hold("button", Qt::Key_Space, {}, " ");
    EXPECT_EQ(stage.value("log", "clicks"), 2);
    hold("field", Qt::Key_Return, {}, "\r");
    EXPECT_EQ(stage.value("log", "accepted"), 1);
    hold("field", Qt::Key_Space, {}, " ");
    EXPECT_EQ(stage.value("field", "text"), "     ");
    hold("box", Qt::Key_Return, Qt::ShiftModifier, "\r");
    EXPECT_EQ(stage.value("box", "text"), "\n\n\n\n\n");
}

TEST(Ui, APointerThatComesBackToTheWindowPressesAtOnce) {
    Stage stage("Button { property int clicks; objectName: 'button'; text: 'Answer'; onClicked: ++clicks }");
    QObject guard;
    guard_presses(guard, std::chrono::hours(1));
    stage.click("button");
    QEvent leave(QEvent::Leave);
    QCoreApplication::sendEvent(&stage.window(), &leave);
    // A finger returns to the same place without moving there.
    stage.hand().move_to(middle_of(stage.element("button")));
    stage.hand().press();
    stage.hand().release();
    EXPECT_EQ(stage.value("button", "clicks"), 2);
}

TEST(Ui, TheRightMouseButtonOpensAMenuAndPressesNothing) {
    Stage stage(R"(
        Column {
            property string log
            objectName: "column"
            Button { objectName: "button"; text: "Add"; onClicked: parent.log += "button " }
            ListRow {
                objectName: "row"
                text: "Bob"
                contentItem: Label { text: "Bob" }
                onClicked: parent.log += "row "
                onMenuRequested: parent.log += "menu "
            }
        })");
    stage.click("button", Qt::RightButton);
    stage.click("row", Qt::RightButton);
    EXPECT_EQ(stage.value("column", "log"), "menu ");
    stage.click("row");
    EXPECT_EQ(stage.value("column", "log"), "menu row ");
}

TEST(Ui, TheRightMouseButtonOpensAMenuForText) {
    Stage stage("Column { spacing: 9; TextField { objectName: 'field'; text: 'one' } TextBox { name: 'box'; "
                "width: 200 } }");
    const auto choose = [&](const QString& field, const QString& what) {
        stage.click(field, Qt::RightButton);
        stage.click(what);
        stage.wait_until([&] { return !stage.shows(what); });
        EXPECT_EQ(stage.focus(), field);
    };
    choose("field", "select-all");
    choose("field", "cut");
    EXPECT_EQ(stage.value("field", "text"), "");
    choose("box", "paste");
    EXPECT_EQ(stage.value("box", "text"), "one");
    choose("field", "undo");
    EXPECT_EQ(stage.value("field", "text"), "one");

    for (const char* field : {"field", "box"}) {
        stage.click(field, Qt::RightButton);
        stage.expect_accessible();
        stage.hand().press_key(Qt::Key_Escape);
        stage.wait_until([&] { return !stage.shows("undo"); });
        EXPECT_EQ(stage.focus(), field);
    }
}

TEST(Ui, ScreenReadersSayWhatStandsOnAPage) {
    Stage stage(R"(
        Section {
            heading: "About"
            footnote: "Later"
            SectionRow { contentItem: Hint { objectName: "hint"; text: "Bob" } }
        })");
    stage.element("hint").setProperty("text", "Ann");
    QStringList said;
    const std::function<void(QAccessibleInterface*)> listen = [&](QAccessibleInterface* element) {
        said += element->text(QAccessible::Name);
        for (int i = 0; i < element->childCount(); ++i)
            listen(element->child(i));
    };
    listen(QAccessible::queryAccessibleInterface(&stage.window()));
    said.removeAll("");
    EXPECT_EQ(said, QStringList({"About", "Ann", "Later"}));
}

TEST(Ui, ScreenReadersReadAlertsAsSoonAsTheyAppear) {
    const ScreenReader reader;
    Stage stage(R"(
        Item {
            objectName: "place"
            property string text
            width: 100
            height: 100
            Label { text: parent.text; visible: text !== ""; Accessible.role: Accessible.AlertMessage }
        })");
    stage.window().requestActivate();
    stage.wait_until([&] { return stage.window().isActive(); });
    for (const char* text : {"Wrong PIN.", "Try again in 9 s.", "Try again in 8 s.", "", "Wrong PIN."}) {
        stage.element("place").setProperty("text", text);
        QCoreApplication::processEvents();
    }
    EXPECT_EQ(reader.heard(), QStringList({"Wrong PIN.", "Try again in 9 s.", "Wrong PIN."}));
}

TEST(Ui, ScreenReadersHearWhatIsOnAndPressIt) {
    Stage stage(R"(
        Column {
            id: column
            property bool on: true
            property int pressed: 0
            Switch { objectName: "switch"; text: "Sounds"; on: column.on; onToggled: on => column.on = on }
            Button { objectName: "button"; text: "Save"; onClicked: ++column.pressed }
            Button { objectName: "disabled"; text: "Send"; enabled: false; onClicked: ++column.pressed }
            Segments { objectName: "size"; options: ["S", "M"]; current: 1 }
        })");
    QAccessible::setActive(true);
    const auto told = [&](const char* name) {
        return QAccessible::queryAccessibleInterface(&stage.element(name));
    };
    const auto press = [&](const char* name) {
        told(name)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    };
    EXPECT_TRUE(told("switch")->state().checkable);
    EXPECT_TRUE(told("switch")->state().checked);
    EXPECT_FALSE(told("button")->state().checkable);
    EXPECT_FALSE(told("size-0")->state().checked);
    EXPECT_TRUE(told("size-1")->state().checked);

    press("switch");
    EXPECT_FALSE(told("switch")->state().checked);
    stage.click("switch");
    EXPECT_TRUE(told("switch")->state().checked);
    stage.click("size-0"); // the owner ignores this choice
    EXPECT_FALSE(told("size-0")->state().checked);
    press("button");
    press("disabled");
    EXPECT_EQ(stage.element("switch").parentItem()->property("pressed"), 1);
}

TEST(Ui, ScreenReadersPressTheEntriesOfMenus) {
    Stage stage(R"(
        Item {
            id: place
            objectName: "place"
            property int pressed: 0
            Menu {
                id: menu
                MenuItem { objectName: "entry"; text: "Poll"; onTriggered: ++place.pressed }
            }
            Component.onCompleted: menu.popup(place, 0, 0)
        })");
    stage.wait_until([&] { return stage.shows("entry"); });
    QAccessible::setActive(true);
    auto* entry = QAccessible::queryAccessibleInterface(&stage.element("entry"))->actionInterface();
    const QString press = QAccessibleActionInterface::pressAction();
    ASSERT_TRUE(entry->actionNames().contains(press));
    entry->doAction(press);
    EXPECT_EQ(stage.value("place", "pressed"), 1);
}

/// Some Wayland desktops report a touchpad to Qt, but no mouse.
TEST(Ui, ALeftClickStaysOneOnComputersWithOnlyATouchpad) {
    QWindowSystemInterface::registerInputDevice(new QPointingDevice(
        "touchpad", 7, QInputDevice::DeviceType::TouchPad, QPointingDevice::PointerType::Finger,
        QInputDevice::Capability::Position, 1, 0, {}, {}, qApp));
    Stage stage(R"(
        Item {
            objectName: "place"
            property int menus: 0
            width: 100
            height: 100
            TapHandler { acceptedButtons: Qt.RightButton; onTapped: ++parent.menus }
        })");
    stage.click("place");
    EXPECT_EQ(stage.value("place", "menus"), 0);
    stage.click("place", Qt::RightButton);
    EXPECT_EQ(stage.value("place", "menus"), 1);
}

TEST(Ui, ATooltipShowsMarkupAsItIsWritten) {
    Stage stage(R"(IconButton { objectName: "close"; symbol: "x"; text: "<b>Not</b> now" })");
    stage.hand().move_to(middle_of(stage.element("close")));
    stage.wait_until([&] { return stage.shows("tooltip-text"); });
    EXPECT_EQ(stage.value("tooltip-text", "text"), "<b>Not</b> now");
    stage.expect_accessible();
    stage.hand().move_to({400, 400});
    stage.wait_until([&] { return !stage.shows("tooltip-text"); });
}

TEST(Ui, ATooltipMakesWayForWhatAClickOpens) {
    Stage stage(R"(IconButton { objectName: "new"; symbol: "x"; text: "New" })");
    stage.hand().move_to(middle_of(stage.element("new")));
    stage.wait_until([&] { return stage.shows("tooltip-text"); });
    stage.click("new");
    stage.wait_until([&] { return !stage.shows("tooltip-text"); });

    // Someone who pressed the button by keyboard hasn't seen its tooltip yet.
    stage.hand().move_to({400, 400});
    stage.element("new").forceActiveFocus(Qt::TabFocusReason);
    stage.hand().press_key(Qt::Key_Space);
    stage.hand().move_to(middle_of(stage.element("new")));
    stage.wait_until([&] { return stage.shows("tooltip-text"); });
}

TEST(Ui, APointerAtRestChoosesNothingInAMenuThatOpensOverIt) {
    Stage stage(R"(IconButton {
        id: button
        objectName: "open"
        symbol: "x"
        text: "Open"
        property string chosen
        onClicked: menu.popup(button, 0, 0)
        Menu {
            id: menu
            MenuItem { text: "First"; onTriggered: button.chosen = text }
            MenuItem { objectName: "last"; text: "Last"; onTriggered: button.chosen = text }
        }
    })");
    const auto open = [&] {
        stage.hand().press_key(Qt::Key_Return);
        stage.wait_until([&] { return stage.shows("last"); });
        stage.picture();
    };
    stage.hand().press_key(Qt::Key_Tab);
    open();
    const QPointF last = middle_of(stage.element("last"));
    stage.hand().press_key(Qt::Key_Escape);
    stage.wait_until([&] { return !stage.shows("last"); });

    stage.hand().move_to(last);
    open();
    stage.hand().press_key(Qt::Key_Up);
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage.value("open", "chosen"), "Last") << "the way up begins at the end";
    open();
    stage.hand().press_key(Qt::Key_Down);
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage.value("open", "chosen"), "First");

    open();
    for (const int step : {3, 2, 1, 0})
        stage.hand().move_to(last + QPointF(step, 0));
    stage.hand().press_key(Qt::Key_Return);
    EXPECT_EQ(stage.value("open", "chosen"), "Last");
}

TEST(Ui, APageScrollsByWheelAndFollowsTheKeyboard) {
    Stage stage(R"(
        Page {
            anchors.fill: parent
            objectName: "page"
            Button { objectName: "first"; text: "First" }
            Item { width: 1; height: 2000 }
            Button { objectName: "last"; text: "Last" }
        })");
    const auto top = [&] { return stage.value("page-scroll", "contentY").toReal(); };
    stage.hand().turn_wheel({400, 300}, -120);
    stage.wait_until([&] { return top() > 50; });

    stage.hand().press_key(Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "first");
    stage.wait_until([&] { return top() < 20; });
    stage.hand().press_key(Qt::Key_Tab);
    EXPECT_EQ(stage.focus(), "last");
    EXPECT_GT(top(), 1400);
    EXPECT_LT(middle_of(stage.element("last")).y(), 600);
}

TEST(Ui, APageStaysWhereItIsWhenTheKeyboardOnlyComesBack) {
    Stage stage(R"(
        Item {
            anchors.fill: parent
            Page {
                width: 600; height: 600
                objectName: "page"
                Button { objectName: "first"; text: "First"; onClicked: dialog.open() }
                Item { width: 1; height: 2000 }
            }
            Button { x: 620; objectName: "beside"; text: "Beside"; onClicked: dialog.open() }
            ConfirmDialog { id: dialog; title: "Sure?"; message: "Really?"; confirmText: "Yes"; onConfirmed: close() }
        })");
    const auto top = [&] { return stage.value("page-scroll", "contentY").toReal(); };
    const auto scroll_away = [&] {
        stage.hand().turn_wheel({300, 300}, -600);
        stage.wait_until([&] { return top() > 250; });
    };
    stage.element("first").forceActiveFocus(Qt::TabFocusReason);
    scroll_away();
    stage.hand().press_key(Qt::Key_Space);
    stage.wait_until([&] { return stage.shows("dialog-confirm"); });
    stage.click("dialog-confirm");
    stage.wait_until([&] { return stage.focus() == "first"; });
    stage.picture();
    EXPECT_GT(top(), 250);

    stage.element("beside").forceActiveFocus(Qt::TabFocusReason);
    stage.hand().press_key(Qt::Key_Backtab);
    EXPECT_EQ(stage.focus(), "first");
    stage.wait_until([&] { return top() < 20; });
}

TEST(Gallery, ShowsEveryBuildingBlockInLightAndDark) {
    Stage stage = Stage::of_file("gallery.qml");
    stage.expect_accessible();
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        const QString colours = dark ? "dark" : "light";
        EXPECT_EQ(stage.picture("gallery-" + colours).pixelColor(2, 800), theme().sidebar());
        QMetaObject::invokeMethod(&stage.window(), "openMenu");
        stage.picture();
        stage.hand().move_to(middle_of(stage.element("mute")));
        stage.expect_accessible();
        stage.picture("menu-" + colours);

        stage.click("delete-chat");
        stage.click("dialog-confirm");
        EXPECT_TRUE(stage.shows("dialog-failure"));
        stage.expect_accessible();
        stage.picture("dialog-" + colours);
        stage.hand().press_key(Qt::Key_Escape);
        stage.wait_until([&] { return !stage.shows("dialog-confirm"); });
    }
    theme().set_dark(false);
}

TEST(Ui, TheSelectedSegmentStandsOut) {
    Stage stage(R"(Segments { objectName: "choice"; options: ["One", "Two"]; current: 0 })");
    for (const bool dark : {false, true}) {
        theme().set_dark(dark);
        const auto picture = stage.picture();
        const auto face = [&](const QString& name) {
            return picture.pixelColor(stage.element(name).mapToScene({4, 8}).toPoint()).lightness();
        };
        EXPECT_GT(face("choice-0"), face("choice-1") + 8);
    }
    theme().set_dark(false);
}

TEST(Ui, ALongTextLooksTheSameHoweverItCameAbout) {
    Stage stage(R"(
        Flickable {
            id: view
            objectName: "view"
            anchors.fill: parent
            T.TextArea.flickable: LongTextArea {
                objectName: "text"
                persistentSelection: true
                textFormat: TextEdit.PlainText
                text: Array.from({length: 2000}, (_, line) => "Line " + line).join("\n")
            }
            Component.onCompleted: contentY = 10000
        })");
    const auto select = [&](int first, int last) {
        QMetaObject::invokeMethod(&stage.element("text"), "select", Q_ARG(int, first), Q_ARG(int, last));
    };
    int place = 0;
    QMetaObject::invokeMethod(&stage.element("text"), "positionAt", Q_RETURN_ARG(int, place),
                              Q_ARG(qreal, 10), Q_ARG(qreal, 10'300));
    select(place, place);
    const auto before = stage.picture("long-text");
    select(place, place + 50);
    EXPECT_NE(stage.picture(), before);
    select(place, place);
    EXPECT_EQ(stage.picture(), before);

    auto& text = stage.element("text");
    QMetaObject::invokeMethod(&text, "insert", Q_ARG(int, place), Q_ARG(QString, "another\nline, "));
    QMetaObject::invokeMethod(&text, "remove", Q_ARG(int, place + 40), Q_ARG(int, place + 60));
    const auto edited = stage.picture("long-text-edited");
    EXPECT_NE(edited, before);
    const auto all = text.property("text").toString();
    text.setProperty("text", "");
    text.setProperty("text", all);
    stage.element("view").setProperty("contentY", 10000);
    EXPECT_EQ(stage.picture("long-text-set"), edited);
}

} // namespace velmo
