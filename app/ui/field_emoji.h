#pragma once
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Draws the emoji in a field of one line as PlainText does, while somebody writes them.
class FieldEmoji : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickItem* field MEMBER m_field NOTIFY changed REQUIRED)

public:
    FieldEmoji();

Q_SIGNALS:
    void changed();

private:
    QQuickItem* m_field = nullptr;
};

} // namespace velmo
