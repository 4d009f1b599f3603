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

/// A hand that clicks trembles.
constexpr qreal trembling = 6;
/// What a pointer finds so soon after it came, it came for.
constexpr milliseconds arriving{100};

bool is_button(const QObject* object) { return object && object->inherits("QQuickAbstractButton"); }

/// Whether a key does what a button is for, and not what a text is for.
bool presses(const QKeyEvent& key, const QQuickItem* focused) {
    const bool writes = focused && focused->flags().testFlag(QQuickItem::ItemAcceptsInputMethod);
    switch (key.key()) {
    case Qt::Key_Space:
    case Qt::Key_Select:
        return !writes;
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // With Shift it is a new line, where there may be several.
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
        return window ? take(*window, *event) : look_at(receiver, *event);
    }

private:
    /// What the desktop tells a window. True for a press that is too many.
    bool take(QQuickWindow& window, const QEvent& event) {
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

    /// What the window tells a button: first that the pointer is over it, and then the press.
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
            event.accept(); // or what lies under the button would get it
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
        // On X11 most repeats aren't marked, but each comes at the time of the release before it.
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

    /// A window looks what is under the pointer before it lays out its items, and they may move by that.
    void look_again() {
        if (!m_pointed || sender() != m_pointed || QGuiApplication::mouseButtons() != Qt::NoButton)
            return;
        QMouseEvent still(QEvent::MouseMove, m_place, m_pointed->mapToGlobal(m_place), Qt::NoButton,
                          Qt::NoButton, QGuiApplication::keyboardModifiers());
        QCoreApplication::sendEvent(m_pointed, &still);
    }

    /// It may come back at the place where it left, by a finger, say, and hasn't rested there.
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
    std::map<int, quint64> m_released; ///< when each key was
    QElapsedTimer m_led;               ///< since a key that moves or writes
    QElapsedTimer m_focus_came;        ///< since a button got the keyboard by itself

    QPointer<QQuickWindow> m_pointed; ///< has the pointer
    QPointF m_place;                  ///< of the pointer
    QPointF m_rest;                   ///< the same, but for a trembling hand
    QElapsedTimer m_resting;
    bool m_pressed = false;      ///< since it rests
    QElapsedTimer m_button_came; ///< since one came under it
};

} // namespace

void guard_presses(QObject& owner, milliseconds moment) {
    qGuiApp->installEventFilter(new Guard(owner, moment));
}

} // namespace velmo
