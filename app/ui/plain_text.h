#pragma once
#include <QtQml/qqmlregistration.h>

#include <private/qquicktext_p.h>

namespace velmo {

/// Qt's Text for what people write: all emoji in it are drawn as emoji (see emoji_formats()).
class PlainText : public QQuickText {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString text READ text WRITE set_text NOTIFY changed)

public:
    using QQuickText::QQuickText;

    void set_text(const QString& text);

Q_SIGNALS:
    void changed();
};

} // namespace velmo
