#include "app/ui/press_guard.h"

#include <QElapsedTimer>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QMouseEvent>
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
        const auto* window = qobject_cast<const QQuickWindow*>(receiver);
        return window ? take(*window, *event) : look_at(receiver, *event);
    }

private:
    /// From the desktop. True for a press that is too many.
    bool take(const QQuickWindow& window, QEvent& event) {
        switch (event.type()) {
        case QEvent::KeyPress:
            return is_too_many(static_cast<const QKeyEvent&>(event), window.activeFocusItem());
        case QEvent::KeyRelease: {
            const auto& key = static_cast<const QKeyEvent&>(event);
            m_released[key.key()] = key.timestamp();
            return false;
        }
        case QEvent::MouseMove:
            follow_pointer(static_cast<const QMouseEvent&>(event).position());
            return false;
        case QEvent::MouseButtonPress:
            m_pressed = true;
            m_ignores_click = is_fresh(m_button_came);
            return m_ignores_click;
        case QEvent::MouseButtonDblClick:
        case QEvent::MouseButtonRelease:
            return m_ignores_click;
        default:
            return false;
        }
    }

    /// What happens to the items of a window.
    bool look_at(const QObject* receiver, const QEvent& event) {
        if (event.type() == QEvent::HoverEnter && is_button(receiver))
            look_under_pointer(static_cast<const QQuickItem&>(*receiver));
        else if (event.type() == QEvent::FocusIn && is_button(receiver))
            look_at_focus(static_cast<const QFocusEvent&>(event).reason());
        return false;
    }

    bool is_too_many(const QKeyEvent& key, const QQuickItem* focused) {
        if (!presses(key, focused)) {
            m_led.start();
            return false;
        }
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

    void follow_pointer(QPointF place) {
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

    QPointF m_rest; ///< of the pointer
    QElapsedTimer m_resting;
    bool m_pressed = false;      ///< since it rests
    QElapsedTimer m_button_came; ///< since one came under it
    bool m_ignores_click = false;
};

} // namespace

void guard_presses(QObject& owner, milliseconds moment) {
    qGuiApp->installEventFilter(new Guard(owner, moment));
}

} // namespace velmo
