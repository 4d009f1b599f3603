#pragma once
#include <QPointF>
#include <QPointer>
#include <QQuickItem>
#include <QQuickWindow>
#include <QUrl>

namespace velmo {

/// Works a window with pointer and keys, as somebody in front of it would: the window gets the events that
/// the desktop would send. Places are in the window's own pixels.
class Hand {
public:
    explicit Hand(QQuickWindow& window) : m_window(&window) {}

    void move_to(QPointF place);
    void press(Qt::MouseButton button = Qt::LeftButton);
    void release(Qt::MouseButton button = Qt::LeftButton);
    void click(QPointF place, Qt::MouseButton button = Qt::LeftButton);
    void drag(QPointF from, QPointF to);
    /// Turns the wheel: 120 is one notch, away from the user.
    void turn_wheel(QPointF place, int angle);
    /// Scrolls as on a touchpad, which moves the content by that many pixels: up when negative.
    void scroll(QPointF place, qreal pixels);
    /// Brings files from another program, and drops them.
    void drop(QPointF place, const QList<QUrl>& files);

    /// One key, with the text that it writes.
    void press_key(Qt::Key key, Qt::KeyboardModifiers modifiers = {}, const QString& text = {});
    /// A new line in the text is one that doesn't send it: Shift and Enter.
    void type(const QString& text);
    /// The whole text at once, as an input method gives it: a window may take its time for each key.
    void commit(const QString& text);

private:
    void take_keyboard();
    void send_mouse(QEvent::Type type, Qt::MouseButton button);
    void send_wheel(QPointF place, QPoint pixels, QPoint angle);

    QPointer<QQuickWindow> m_window;
    QPointF m_place;
    Qt::MouseButtons m_held;
};

/// The element of that name (its objectName) that can be seen in the window, or none. Of several, the
/// topmost.
QQuickItem* find_element(const QQuickWindow& window, const QString& name);
/// The middle of it, or of the part that a list or a field shows of it, in the window's pixels.
QPointF middle_of(const QQuickItem& element);

} // namespace velmo
