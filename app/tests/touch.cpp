#include "app/tests/conversation.h"

#include <QDeadlineTimer>
#include <gtest/gtest.h>
#include <qtestsupport_gui.h>

/// Tests the window on a touch screen.
namespace velmo {
namespace {

void let_pass(int milliseconds) {
    const QDeadlineTimer end(milliseconds);
    while (!end.hasExpired())
        QCoreApplication::processEvents(QEventLoop::AllEvents, 1);
}

class Finger {
public:
    explicit Finger(Stage& stage) : m_stage(&stage), m_events(stage.window()) {}

    void press(QPointF place) {
        m_place = place.toPoint();
        m_events.press(0, m_place).commit();
    }
    void move_by(QPoint way) {
        m_place += way;
        m_events.move(0, m_place).commit();
    }
    void lift() { m_events.release(0, m_place).commit(); }
    void tap(QPointF place) {
        press(place);
        lift();
    }
    /// Moves up slowly until the condition is true, and rests there for a moment.
    void pull_up_until(const std::function<bool()>& condition) {
        m_stage->wait_until([&] {
            move_by({0, -1});
            return condition();
        });
        let_pass(100);
    }

private:
    struct Events : QTest::QTouchEventSequence {
        explicit Events(QWindow& window) : QTouchEventSequence(&window, device(), /*autoCommit=*/false) {}
        static QPointingDevice* device() {
            static auto* const screen = QTest::createTouchDevice();
            return screen;
        }
    };

    Stage* m_stage;
    Events m_events;
    QPoint m_place;
};

constexpr const char* rows = R"(
    ScrollArea {
        id: area
        objectName: "area"
        property string log
        anchors.fill: parent
        Column {
            Repeater {
                model: 400
                ListRow {
                    objectName: "row-" + index
                    text: "Bob"
                    contentItem: Label { text: "Bob" }
                    onClicked: area.log += "row "
                    onMenuRequested: area.log += "menu "
                }
            }
        }
    })";

} // namespace

TEST(Touch, AFingerPressesAndScrollsAndOpensAMenuWhenItRests) {
    Stage stage(rows);
    stage.picture(); // puts the rows in their places
    const auto log = [&] { return stage.value("area", "log"); };
    const auto scrolled = [&] { return stage.value("area", "contentY").toReal(); };
    Finger finger(stage);
    const QPointF place = middle_of(stage.element("row-9"));
    finger.tap(place);
    EXPECT_EQ(log(), "row ");

    finger.press(place);
    finger.pull_up_until([&] { return scrolled() > 20; });
    finger.lift();
    EXPECT_EQ(log(), "row ");

    finger.press(place);
    stage.wait_until([&] { return log() != "row "; });
    finger.move_by({0, -50});
    finger.lift();
    EXPECT_EQ(log(), "row menu ");
    finger.tap(place);
    EXPECT_EQ(log(), "row menu row ");
}

TEST(Touch, AFlickRunsOnUntilItIsStopped) {
    Stage stage(rows);
    stage.picture();
    const auto scrolled = [&] { return stage.value("area", "contentY").toReal(); };
    Finger finger(stage);
    finger.press({100, 500});
    for (int i = 0; i < 10; ++i)
        finger.move_by({0, -30});
    finger.lift();
    const qreal pulled = scrolled();
    stage.wait_until([&] { return scrolled() > pulled + 100; });
    finger.tap({100, 300});
    const qreal stopped = scrolled();
    let_pass(100);
    EXPECT_EQ(scrolled(), stopped);
    EXPECT_EQ(stage.value("area", "log"), "") << "what was moving below the finger";
}

TEST(Touch, AFingerOnATextScrollsTheChat) {
    Conversation talk;
    std::string touched;
    for (int i = 0; i < 30; ++i) {
        const auto heard =
            talk.hear("A message that is long enough to be touched anywhere " + std::to_string(i));
        if (i == 22)
            touched = heard;
    }
    Stage& stage = talk.stage();
    talk.row(touched);
    QQuickItem& text = stage.element("text-" + QString::fromStdString(touched));
    const qreal before = text.mapToScene({}).y();
    Finger finger(stage);
    finger.press(middle_of(text));
    for (int i = 0; i < 8; ++i) {
        finger.move_by({0, 10});
        let_pass(5);
    }
    let_pass(100);
    finger.lift();
    EXPECT_GT(text.mapToScene({}).y(), before + 30);
    EXPECT_EQ(text.property("selectedText").toString(), "");
}

} // namespace velmo
