#include "app/ui/press_guard.h"

#include <QElapsedTimer>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QPointer>
#include <QQuickItem>
#include <QQuickWindow>

#include <map>

namespace velmo {

namespace {

using std::chrono::milliseconds;

/// How far a pointer may move while it counts as resting, because hands tremble when they click.
constexpr qreal trembling = 6;
/// If a pointer finds a button this soon after it arrived, the user was aiming for that button.
constexpr milliseconds arriving{100};

bool is_button(const QObject* object) { return object && object->inherits("QQuickAbstractButton"); }

/// Whether a key triggers something, rather than writing text.
bool presses(const QKeyEvent& key, const QQuickItem* focused) {
    const bool writes = focused && focused->flags().testFlag(QQuickItem::ItemAcceptsInputMethod);
    switch (key.key()) {
    case Qt::Key_Space:
    case Qt::Key_Select:
        return !writes;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // Shift+Enter starts a new line in a text field with several lines.
        return !(key.modifiers() & Qt::ShiftModifier && focused && focused->inherits("QQuickTextEdit"));
    default:
        return false;
    }
}

class Guard : public QObject {
public:
    Guard(QObject& owner, milliseconds moment) : QObject(&owner), m_moment(moment) {}

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        auto* window = qobject_cast<QQuickWindow*>(receiver);
        return window ? on(*window, *event) : look_at(receiver, *event);
    }

private:
    /// Handles events that the desktop sends to a window. Returns true for a press that must be ignored.
    bool on(QQuickWindow& window, const QEvent& event) {
        switch (event.type()) {
        case QEvent::Expose:
            connect(&window, &QQuickWindow::frameSwapped, this, &Guard::look_again, Qt::UniqueConnection);
            return false;
        case QEvent::Leave:
            forget_pointer();
            return false;
        case QEvent::KeyPress:
            return is_too_many(static_cast<const QKeyEvent&>(event), window.activeFocusItem());
        case QEvent::KeyRelease: {
            const auto& key = static_cast<const QKeyEvent&>(event);
            m_released[key.key()] = key.timestamp();
            return false;
        }
        case QEvent::MouseMove:
            m_pointed = &window;
            follow_pointer(static_cast<const QMouseEvent&>(event).position());
            return false;
        case QEvent::MouseButtonPress:
            m_pressed = true;
            return false;
        default:
            return false;
        }
    }

    /// Handles events that a window sends to a button, which learns that the pointer is over it before it
    /// gets the press.
    bool look_at(const QObject* receiver, QEvent& event) {
        switch (event.type()) {
        case QEvent::FocusIn:
            if (is_button(receiver))
                look_at_focus(static_cast<const QFocusEvent&>(event).reason());
            return false;
        case QEvent::HoverEnter:
            if (is_button(receiver))
                look_under_pointer(static_cast<const QQuickItem&>(*receiver));
            return false;
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
            if (!is_button(receiver) || !is_fresh(m_button_came))
                return false;
            event.accept(); // otherwise the item below the button would get it
            return true;
        default:
            return false;
        }
    }

    bool is_too_many(const QKeyEvent& key, const QQuickItem* focused) {
        if (!presses(key, focused)) {
            m_led.start();
            return false;
        }
        m_led.invalidate();
        // On X11 most repeats aren't marked, but they have the same timestamp as the release before them.
        const auto released = m_released.find(key.key());
        const bool repeats = key.isAutoRepeat() || (released != m_released.end() && key.timestamp() != 0 &&
                                                    released->second == key.timestamp());
        return repeats || (is_button(focused) && is_fresh(m_focus_came));
    }

    void look_at_focus(Qt::FocusReason reason) {
        const bool user_leads = m_led.isValid() && !m_led.hasExpired(arriving.count());
        if (user_leads || reason == Qt::MouseFocusReason || reason == Qt::ActiveWindowFocusReason)
            m_focus_came.invalidate();
        else
            m_focus_came.start();
    }

    /// A window checks what is under the pointer before it lays out its items, which may move them. So this
    /// checks again after each frame.
    void look_again() {
        if (!m_pointed || sender() != m_pointed || QGuiApplication::mouseButtons() != Qt::NoButton)
            return;
        QMouseEvent still(QEvent::MouseMove, m_place, m_pointed->mapToGlobal(m_place), Qt::NoButton,
                          Qt::NoButton, QGuiApplication::keyboardModifiers());
        QCoreApplication::sendEvent(m_pointed, &still);
    }

    /// The pointer may come back where it left, as a finger does, but it hasn't rested there in the meantime.
    void forget_pointer() {
        m_pointed.clear();
        m_resting.invalidate();
        m_pressed = false;
        m_button_came.invalidate();
    }

    void follow_pointer(QPointF place) {
        m_place = place;
        if (m_resting.isValid() && (place - m_rest).manhattanLength() <= trembling)
            return;
        m_rest = place;
        m_resting.start();
        m_pressed = false;
        m_button_came.invalidate();
    }

    void look_under_pointer(const QQuickItem& button) {
        const bool rests = m_pressed || (m_resting.isValid() && m_resting.hasExpired(arriving.count()));
        if (rests && button.contains(button.mapFromScene(m_rest)))
            m_button_came.start();
    }

    bool is_fresh(const QElapsedTimer& arrival) const {
        return arrival.isValid() && !arrival.hasExpired(m_moment.count());
    }

    milliseconds m_moment;
    std::map<int, quint64> m_released; ///< when each key was last released
    QElapsedTimer m_led;               ///< time since a key that moves or writes
    QElapsedTimer m_focus_came;        ///< time since a button got the focus by itself

    QPointer<QQuickWindow> m_pointed; ///< the window that has the pointer
    QPointF m_place;                  ///< the position of the pointer
    QPointF m_rest;                   ///< the same, without the trembling
    QElapsedTimer m_resting;
    bool m_pressed = false;      ///< since the pointer came to rest
    QElapsedTimer m_button_came; ///< time since a button appeared under the pointer
};

} // namespace

void guard_presses(QObject& owner, milliseconds moment) {
    qGuiApp->installEventFilter(new Guard(owner, moment));
}

} // namespace velmo
