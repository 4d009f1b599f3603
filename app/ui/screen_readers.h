#pragma once
#include <QObject>
#include <QtQml/qqmlregistration.h>

class QQuickItem;

namespace velmo {

/// Speaks to people who use a screen reader, such as Orca.
class ScreenReaders : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    /// Has a text read aloud at once, wherever the keyboard focus is: something has happened that others see.
    /// Only works while the window of this item is in front, because the desktop tells of everything else.
    Q_INVOKABLE static void tell(const QQuickItem* where, const QString& text);
};

} // namespace velmo
