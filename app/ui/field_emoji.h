#pragma once
#include <QQuickItem>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Draws the emoji in a single-line text field like PlainText does, while the user types.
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
