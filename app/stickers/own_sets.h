#pragma once
#include "app/stickers/sticker_collection.h"

#include <QQmlParserStatus>

namespace velmo {

/// One of the user's sticker sets, as the page for managing them shows it.
struct OwnSet {
    Q_GADGET
    Q_PROPERTY(QString id MEMBER id)
    Q_PROPERTY(QString title MEMBER title)
    /// The number of stickers and where they come from.
    Q_PROPERTY(QString detail MEMBER detail)
    /// The first sticker as a StickerTile, or undefined if the set is empty.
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

/// The user's sticker sets in their order, and the number of saved GIFs.
class OwnSets : public QObject, public QQmlParserStatus {
    Q_OBJECT
    QML_ELEMENT
    Q_INTERFACES(QQmlParserStatus)
    Q_PROPERTY(StickerCollection* collection MEMBER m_collection REQUIRED)
    /// A model of OwnSet.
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
