#include "app/script/hand.h"

#include "app/script/keystroke.h"

#include <QCoreApplication>
#include <QDropEvent>
#include <QFocusEvent>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QMimeData>
#include <QMouseEvent>
#include <QWheelEvent>

#include <algorithm>
#include <chrono>
#include <ranges>

namespace velmo {

namespace {

/// Gives every event its own timestamp. With equal ones, clicks would count as double clicks and keys as held
/// down.
void send(QQuickWindow* window, QInputEvent& event) {
    using namespace std::chrono;
    if (!window)
        return;
    static std::int64_t latest = 0;
    const std::int64_t now = duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
    latest = std::max(latest + 1, now);
    event.setTimestamp(latest);
    QCoreApplication::sendEvent(window, &event);
}

QQuickItem* find_in(const QQuickItem& parent, const QString& name) {
    for (QQuickItem* child : parent.childItems() | std::views::reverse) {
        if (!child->isVisible())
            continue;
        if (child->objectName() == name)
            return child;
        if (QQuickItem* found = find_in(*child, name))
            return found;
    }
    return nullptr;
}

} // namespace

void Hand::send_mouse(QEvent::Type type, Qt::MouseButton button) {
    if (!m_window)
        return;
    QMouseEvent event(type, m_place, m_window->mapToGlobal(m_place), button, m_held, Qt::NoModifier);
    send(m_window, event);
}

void Hand::move_to(QPointF place) {
    m_place = place;
    send_mouse(QEvent::MouseMove, Qt::NoButton);
}

void Hand::press(Qt::MouseButton button) {
    m_held |= button;
    send_mouse(QEvent::MouseButtonPress, button);
}

void Hand::release(Qt::MouseButton button) {
    m_held &= ~button;
    send_mouse(QEvent::MouseButtonRelease, button);
}

/// Moves the pointer in from nearby first: without a movement, the click may go to the item that was there
/// before.
void Hand::click(QPointF place, Qt::MouseButton button) {
    move_to(place + QPointF(0, 20));
    move_to(place);
    press(button);
    release(button);
}

void Hand::drag(QPointF from, QPointF to) {
    move_to(from);
    press();
    move_to(to);
    release();
}

void Hand::send_wheel(QPointF place, QPoint pixels, QPoint angle) {
    move_to(place);
    if (!m_window)
        return;
    QWheelEvent event(place, m_window->mapToGlobal(place), pixels, angle, m_held, Qt::NoModifier,
                      Qt::NoScrollPhase, false);
    send(m_window, event);
}

void Hand::turn_wheel(QPointF place, int angle) { send_wheel(place, {}, {0, angle}); }

void Hand::scroll(QPointF place, qreal pixels) {
    const QPoint distance(0, qRound(pixels));
    send_wheel(place, distance, distance);
}

void Hand::drop(QPointF place, const QList<QUrl>& files) {
    QMimeData content;
    content.setUrls(files);
    QDragEnterEvent enter(place.toPoint(), Qt::CopyAction, &content, Qt::LeftButton, Qt::NoModifier);
    QDragMoveEvent move(place.toPoint(), Qt::CopyAction, &content, Qt::LeftButton, Qt::NoModifier);
    QDropEvent drop(place, Qt::CopyAction, &content, Qt::LeftButton, Qt::NoModifier);
    for (QEvent* event :
         {static_cast<QEvent*>(&enter), static_cast<QEvent*>(&move), static_cast<QEvent*>(&drop)})
        if (m_window)
            QCoreApplication::sendEvent(m_window, event);
}

/// Makes Qt treat the window as focused. The real keyboard focus may be in another window, because the user
/// can keep working while a script runs.
void Hand::take_keyboard() {
    if (!m_window || m_window->activeFocusItem())
        return;
    QFocusEvent taken(QEvent::FocusIn, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(m_window, &taken);
}

void Hand::press_key(Qt::Key key, Qt::KeyboardModifiers modifiers, const QString& text) {
    take_keyboard();
    QKeyEvent down(QEvent::KeyPress, key, modifiers, text);
    send(m_window, down);
    QKeyEvent up(QEvent::KeyRelease, key, modifiers, text);
    send(m_window, up);
}

void Hand::type(const QString& text) {
    for (const char32_t character : text.toUcs4()) {
        const Keystroke keystroke = keystroke_of(character);
        press_key(keystroke.key, keystroke.modifiers, keystroke.text);
    }
}

void Hand::commit(const QString& text) {
    take_keyboard();
    auto* field = m_window ? m_window->activeFocusItem() : nullptr;
    if (!field)
        return;
    // A PIN field, for example, takes only keys.
    if (!field->flags().testFlag(QQuickItem::ItemAcceptsInputMethod))
        return type(text);
    QInputMethodEvent event;
    event.setCommitString(text);
    QCoreApplication::sendEvent(field, &event);
}

QQuickItem* find_element(const QQuickWindow& window, const QString& name) {
    return find_in(*window.contentItem(), name);
}

QPointF middle_of(const QQuickItem& element) {
    const QRectF whole = element.mapRectToScene(element.boundingRect());
    QRectF seen = whole;
    for (const QQuickItem* around = element.parentItem(); around; around = around->parentItem())
        if (around->clip())
            seen &= around->mapRectToScene(around->boundingRect());
    return seen.isEmpty() ? whole.center() : seen.center();
}

} // namespace velmo
