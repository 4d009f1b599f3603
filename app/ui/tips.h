#pragma once
#include <QPointer>
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// The tooltip of the program: there is one at a time, and it is made when the first is due. Items use it by
/// a Tip.
class Tips : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    Q_INVOKABLE void show(QQuickItem* item, const QString& text);
    Q_INVOKABLE void hide(QQuickItem* item);
    /// Somebody has pressed the item: its tooltip would lie over what that opens, however late it comes.
    Q_INVOKABLE void spend(QQuickItem* item);
    /// The pointer has left.
    Q_INVOKABLE void renew(QQuickItem* item);

private:
    QPointer<QObject> m_bubble;
    QPointer<QQuickItem> m_spent;
};

} // namespace velmo
