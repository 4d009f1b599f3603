/*
 * Turns a resting finger into a right click with an event filter on the application. A touch with
 * one finger starts a timer, which movement, a second finger or lifting stops. If it runs out, the
 * window gets a touch cancel and then a right press and release at the place of the touch. From
 * then on m_pressed holds back the rest of that touch.
 */
#include "app/ui/long_press.h"

#include <QBasicTimer>
#include <QGuiApplication>
#include <QPointer>
#include <QQuickWindow>
#include <QStyleHints>
#include <QTouchEvent>

namespace velmo {
namespace {

class LongPress : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        auto* window = event->isPointerEvent() ? qobject_cast<QQuickWindow*>(receiver) : nullptr;
        if (!window)
            return false;
        switch (event->type()) {
        case QEvent::TouchBegin:
            return begin(*window, static_cast<QTouchEvent&>(*event));
        case QEvent::TouchUpdate:
            follow(static_cast<QTouchEvent&>(*event));
            return m_pressed;
        case QEvent::TouchEnd:
        case QEvent::TouchCancel:
            m_rest.stop();
            // Lifting the finger after a right click is swallowed, but a cancel is always passed
            // on. Both reset m_pressed.
            return std::exchange(m_pressed, false) && event->type() == QEvent::TouchEnd;
        default:
            return false;
        }
    }

    void timerEvent(QTimerEvent*) override {
        // A QBasicTimer repeats until it is stopped.
        m_rest.stop();
        if (!m_window)
            return;
        // What is below the finger must not take this for a click.
        QTouchEvent cancel(QEvent::TouchCancel, m_device);
        // This event passes through eventFilter() too, where a cancel clears m_pressed, so that is
        // set only afterwards.
        QCoreApplication::sendEvent(m_window, &cancel);
        m_pressed = true;
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            const bool is_press = type == QEvent::MouseButtonPress;
            // Handling the press may have destroyed the window.
            if (!m_window)
                return;
            QMouseEvent click(type, m_place, m_window->mapToGlobal(m_place), Qt::RightButton,
                              is_press ? Qt::RightButton : Qt::NoButton,
                              QGuiApplication::keyboardModifiers());
            QCoreApplication::sendEvent(m_window, &click);
        }
    }

private:
    bool begin(QQuickWindow& window, QTouchEvent& touch) {
        m_pressed = false;
        m_window = &window;
        m_device = touch.pointingDevice();
        m_place = touch.point(0).position();
        if (touch.pointCount() == 1)
            m_rest.start(QGuiApplication::styleHints()->mousePressAndHoldInterval(), this);
        return false;
    }

    void follow(QTouchEvent& touch) {
        const auto way = (touch.point(0).position() - m_place).manhattanLength();
        // The distance is across plus down: with a limit of 10, moving by 6 and 5 makes 11 and
        // stops the timer.
        if (touch.pointCount() > 1 || way > QGuiApplication::styleHints()->startDragDistance())
            m_rest.stop();
    }

    QBasicTimer m_rest; ///< runs while one finger rests
    QPointer<QQuickWindow> m_window;
    const QPointingDevice* m_device = nullptr;
    QPointF m_place;
    bool m_pressed = false; ///< it has acted, so nothing else may follow until it is lifted
};

} // namespace

void open_menus_by_finger() { qApp->installEventFilter(new LongPress(qApp)); }

} // namespace velmo
