#pragma once
#include "app/stickers/sticker_collection.h"

#include <QQmlParserStatus>

namespace velmo {

/// One of the user's sets, on the page where they are managed.
struct OwnSet {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString title MEMBER title)
    /// How many stickers, and where they are from.
    Q_PROPERTY(QString detail MEMBER detail)
    /// The first sticker, as a StickerTile; undefined without one.
    Q_PROPERTY(QVariant tile MEMBER tile)

public:
    QString id;
    QString title;
    QString detail;
    QVariant tile;

    const QString& key() const { return id; }
    bool operator==(const OwnSet& other) const {
        return id == other.id && title == other.title && detail == other.detail &&
               tile.value<StickerTile>() == other.tile.value<StickerTile>();
    }
};

/// The user's sets in their order, and how many GIFs they have.
class OwnSets : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(StickerCollection* collection MEMBER m_collection REQUIRED)
    /// Of OwnSet.
    Q_PROPERTY(QAbstractItemModel* rows READ rows CONSTANT)
    Q_PROPERTY(int count READ count NOTIFY changed)
    Q_PROPERTY(int gifs MEMBER m_gifs NOTIFY changed)

public:
    using QObject::QObject;

    RowList<OwnSet>* rows() { return &m_rows; }
    int count() const { return m_rows.rowCount(); }

Q_SIGNALS:
    void changed();

private:
    void classBegin() override {}
    void componentComplete() override;
    void read();

    StickerCollection* m_collection = nullptr;
    RowList<OwnSet> m_rows;
    int m_gifs = 0;
};

} // namespace velmo
