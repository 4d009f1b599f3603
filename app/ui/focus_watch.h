#pragma once
#include <QPointer>
#include <QQuickItem>

namespace velmo {

/// Notices when the focused item in an area disappears, as the buttons of a call do when it ends. Keyboard
/// users would be left without a focus then.
class FocusWatch : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickItem* area READ area WRITE set_area REQUIRED FINAL)

public:
    using QObject::QObject;

    QQuickItem* area() const { return m_area; }
    void set_area(QQuickItem* area);
    /// Whether a button or field in the area has the focus.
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
    bool m_held = false; ///< stays true when the holder is gone
};

} // namespace velmo
