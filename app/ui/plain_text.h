#pragma once
#include <QtQml/qqmlregistration.h>

#include <private/qquicktext_p.h>

namespace velmo {

/// Qt's Text for what people write. It draws all emoji as emoji (see emoji_formats()), and if it has an
/// `Accessible.role`, screen readers read its text. If that is `Accessible.AlertMessage`, they read it as
/// soon as it appears or changes.
class PlainText : public QQuickText {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QString text READ text WRITE set_text NOTIFY changed)

public:
    using QQuickText::QQuickText;

    void set_text(const QString& text);

Q_SIGNALS:
    void changed();

protected:
    void componentComplete() override;
    void itemChange(ItemChange change, const ItemChangeData& data) override;

private:
    void tell_screen_readers();
    void alert();

    QString m_alerted; ///< the words that they have read aloud since it became visible
};

} // namespace velmo
