#pragma once
#include "app/chat/text_parts.h"

#include <QObject>
#include <QQuickTextDocument>
#include <QRectF>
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
    /// The lines under the links. Qt's own go astray in long texts.
    Q_PROPERTY(QList<QRectF> underlines MEMBER m_underlines NOTIFY underlinesChanged)

public:
    MessageDocument();

Q_SIGNALS:
    void changed();
    void underlinesChanged();

private:
    void write();
    void underline_links();
    void underline(const TextPart& link);

    QQuickTextDocument* m_document = nullptr;
    QString m_text;
    QString m_query;
    std::vector<TextPart> m_links;
    QList<QRectF> m_underlines;
};

} // namespace velmo
