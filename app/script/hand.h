#pragma once
#include <QPointF>
#include <QPointer>
#include <QQuickItem>
#include <QQuickWindow>
#include <QUrl>

namespace velmo {

/// Operates a window by pointer and keyboard like a person: the window receives the same events as from the
/// desktop. Positions are in the window's own pixels.
class Hand {
public:
    explicit Hand(QQuickWindow& window) : m_window(&window) {}

    void move_to(QPointF place);
    void press(Qt::MouseButton button = Qt::LeftButton);
    void release(Qt::MouseButton button = Qt::LeftButton);
    void click(QPointF place, Qt::MouseButton button = Qt::LeftButton);
    void drag(QPointF from, QPointF to);
    /// Turns the mouse wheel: 120 is one step away from the user.
    void turn_wheel(QPointF place, int angle);
    /// Scrolls like a touchpad, moving the content by this many pixels; negative: up.
    void scroll(QPointF place, qreal pixels);
    /// Drags files from another program and drops them.
    void drop(QPointF place, const QList<QUrl>& files);

    /// Presses a key that produces this text.
    void press_key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}, const QString& text = {});
    /// Types a line break as Shift+Enter, which doesn't send the text.
    void type(const QString& text);
    /// Enters the whole text at once like an input method, because a window may need time for each key.
    void commit(const QString& text);

private:
    void take_keyboard();
    void send_mouse(QEvent::Type type, Qt::MouseButton button);
    void send_wheel(QPointF place, QPoint pixels, QPoint angle);

    QPointer<QQuickWindow> m_window;
    QPointF m_place;
    Qt::MouseButtons m_held;
};

/// The visible element with this name (its objectName), if any. If there are several, the topmost.
QQuickItem* find_element(const QQuickWindow& window, const QString& name);
/// The centre of its visible part, in the window's pixels.
QPointF middle_of(const QQuickItem& element);

} // namespace velmo
