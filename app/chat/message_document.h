#pragma once
#include <QObject>
#include <QQuickTextDocument>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// Writes a message into a TextEdit that only shows it: plain text, in which links and what a search found
/// stand out.
class MessageDocument : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(QQuickTextDocument* document MEMBER m_document NOTIFY changed REQUIRED)
    Q_PROPERTY(QString text MEMBER m_text NOTIFY changed REQUIRED)
    /// Marked wherever it stands in the text.
    Q_PROPERTY(QString query MEMBER m_query NOTIFY changed)

public:
    MessageDocument();

Q_SIGNALS:
    void changed();

private:
    void write();

    QQuickTextDocument* m_document = nullptr;
    QString m_text;
    QString m_query;
};

} // namespace velmo
