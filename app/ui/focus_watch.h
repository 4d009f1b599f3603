#pragma once
#include <QPointer>
#include <QQuickItem>

namespace velmo {

/// Notices when that goes which has the keyboard in an area, as the buttons of a call do with the call.
/// Whoever works by the keyboard would be nowhere then.
class FocusWatch : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickItem* area READ area WRITE set_area REQUIRED FINAL)

public:
    using QObject::QObject;

    QQuickItem* area() const { return m_area; }
    void set_area(QQuickItem* area);
    /// Whether a button or a field there has the keyboard.
    Q_INVOKABLE bool isHere() const { return m_holder != nullptr; }

Q_SIGNALS:
    void lost();

private:
    void follow(QQuickWindow* window);
    void look();
    void check();

    QPointer<QQuickItem> m_area;
    QPointer<QQuickWindow> m_window;
    QPointer<QQuickItem> m_holder;
    bool m_held = false; ///< also after the holder is gone
};

} // namespace velmo
