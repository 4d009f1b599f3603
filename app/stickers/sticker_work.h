#pragma once
#include "app/stickers/sticker_collection.h"

namespace velmo {

/// Tracks what a view is adding to the collection, and provides the status line about it.
class StickerWork : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(StickerCollection* collection MEMBER m_collection REQUIRED)
    /// A single line; empty if there is nothing to say.
    Q_PROPERTY(QString status READ status NOTIFY changed)
    Q_PROPERTY(bool failed READ has_failed NOTIFY changed)
    /// Whether sets are being imported or made.
    Q_PROPERTY(bool busy READ is_busy NOTIFY changed)

public:
    using QObject::QObject;

    const QString& status() const { return m_status; }
    bool has_failed() const { return m_failed; }
    bool is_busy() const { return m_busy > 0; }

    /// Counts the sticker sets named in a text.
    Q_INVOKABLE int countSets(const QString& text) const;
    /// Imports the sets named in the text. Does nothing if there are none or an import is running.
    Q_INVOKABLE void importSets(const QString& text);
    Q_INVOKABLE void makeSet(const QList<QUrl>& files);
    Q_INVOKABLE void addGifs(const QList<QUrl>& files);

Q_SIGNALS:
    void changed();

private:
    /// Returns a callback that updates this object. It does nothing once the object is gone.
    StickerCollection::Tell follow(bool is_set);

    StickerCollection* m_collection = nullptr;
    QString m_status;
    bool m_failed = false;
    int m_busy = 0;
};

} // namespace velmo
