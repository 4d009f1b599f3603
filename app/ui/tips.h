#pragma once
#include <QPointer>
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Shows the program's tooltip. There is only one, which is created when it is first needed. Items use it
/// through a Tip.
class Tips : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    Q_INVOKABLE void show(QQuickItem* item, const QString& text);
    Q_INVOKABLE void hide(QQuickItem* item);
    /// Call this when the item is pressed. Its tooltip stays hidden until the pointer leaves, so that it
    /// can't cover what the press opens.
    Q_INVOKABLE void spend(QQuickItem* item);
    /// Call this when the pointer has left the item, which may then show its tooltip again.
    Q_INVOKABLE void renew(QQuickItem* item);

private:
    QPointer<QObject> m_bubble;
    QPointer<QQuickItem> m_spent;
};

} // namespace velmo
