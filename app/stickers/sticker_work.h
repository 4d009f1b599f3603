#pragma once
#include "app/stickers/sticker_collection.h"

namespace velmo {

/// What a view began to add, and the one line that it tells about that.
class StickerWork : public QObject {
    Q_OBJECT
    QML_ELEMENT
    Q_PROPERTY(StickerCollection* collection MEMBER m_collection REQUIRED)
    /// Empty when there is nothing to say.
    Q_PROPERTY(QString status READ status NOTIFY changed)
    Q_PROPERTY(bool failed READ has_failed NOTIFY changed)
    /// Sets are being imported or made.
    Q_PROPERTY(bool busy READ is_busy NOTIFY changed)

public:
    using QObject::QObject;

    const QString& status() const { return m_status; }
    bool has_failed() const { return m_failed; }
    bool is_busy() const { return m_busy > 0; }

    /// How many sets a text names.
    Q_INVOKABLE int countSets(const QString& text) const;
    /// Gets those sets from Telegram, unless there are none or it is busy.
    Q_INVOKABLE void importSets(const QString& text);
    Q_INVOKABLE void makeSet(const QList<QUrl>& files);
    Q_INVOKABLE void addGifs(const QList<QUrl>& files);

Q_SIGNALS:
    void changed();

private:
    /// While this object lives.
    StickerCollection::Tell follow(bool is_set);

    StickerCollection* m_collection = nullptr;
    QString m_status;
    bool m_failed = false;
    int m_busy = 0;
};

} // namespace velmo
