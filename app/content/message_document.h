#pragma once
#include "app/content/text_parts.h"

#include <QObject>
#include <QQmlParserStatus>
#include <QQuickTextDocument>
#include <QRectF>
#include <QVariant>
#include <QtQml/qqmlregistration.h>

namespace velmo {

/// A link, or the part of it on one line.
struct ShownLink {
    Q_GADGET
    Q_PROPERTY(QString address MEMBER address)
    Q_PROPERTY(QRectF place MEMBER place)

public:
    QString address;
    QRectF place;
    bool operator==(const ShownLink&) const = default;
};

/// Displays a message in a read-only TextEdit: plain text in which links and search results are highlighted.
class MessageDocument : public QObject, public QQmlParserStatus {
    Q_OBJECT
    Q_INTERFACES(QQmlParserStatus)
    QML_ELEMENT
    Q_PROPERTY(QQuickTextDocument* document MEMBER m_document NOTIFY changed REQUIRED)
    Q_PROPERTY(QString text MEMBER m_text NOTIFY changed REQUIRED)
    /// Highlighted wherever it occurs in the text.
    Q_PROPERTY(QString query MEMBER m_query NOTIFY changed)
    /// The names to highlight after an "@".
    Q_PROPERTY(QStringList mentions MEMBER m_mentions NOTIFY changed)
    /// A ShownLink for each line of each link, where it is underlined and can be clicked. Qt's own underlines
    /// are misplaced in long texts.
    Q_PROPERTY(QVariantList links READ links NOTIFY linksChanged)

public:
    MessageDocument();

    void classBegin() override {}
    /// Writes the text, once all properties are set.
    void componentComplete() override;

    QVariantList links() const;
    /// The original text between two positions of the document.
    Q_INVOKABLE QString written(int start, int end) const;

Q_SIGNALS:
    void changed();
    void linksChanged();

private:
    void write();
    QString text_of_document() const;
    void place_links();
    void place_link(const TextPart& link);

    bool m_complete = false;
    QQuickTextDocument* m_document = nullptr;
    QString m_text;
    QString m_query;
    QStringList m_mentions;
    std::vector<TextPart> m_links;
    std::vector<ShownLink> m_shown_links;
};

} // namespace velmo
