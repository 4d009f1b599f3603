#pragma once
#include "app/model/row_list.h"
#include "messenger/stickers.h"

#include <QSize>
#include <QVariant>

namespace velmo {

/// A sticker or a saved GIF in a grid, as QML sees it.
struct StickerTile {
    Q_GADGET
    /// Of its element.
    Q_PROPERTY(QString name MEMBER name)
    /// Empty for a GIF.
    Q_PROPERTY(QString set MEMBER set)
    Q_PROPERTY(QString sha MEMBER sha)
    Q_PROPERTY(QString emoji MEMBER emoji)

public:
    QString name;
    QString set;
    QString sha;
    QString emoji;
    QSize size; ///< of the picture, in full

    bool operator==(const StickerTile&) const = default;
};

/// A line of a grid. The first one of each section has its title.
struct TileRow {
    Q_GADGET
    Q_PROPERTY(QString heading MEMBER heading)
    Q_PROPERTY(int count READ count)

public:
    QString section; ///< what the names of the tiles begin with
    int place = 0;   ///< in the section
    QString heading;
    std::vector<Sticker> stickers;

    int count() const { return static_cast<int>(stickers.size()); }
    /// Undefined where the line has no tile.
    Q_INVOKABLE QVariant tile(int place) const;

    QString key() const { return section + ' ' + QString::number(place); }
    bool operator==(const TileRow&) const = default;
};

using TileRows = RowList<TileRow>;

/// Adds the lines of a section. One without stickers has a line for its title alone.
void add_section(std::vector<TileRow>& rows, const QString& section, const QString& heading,
                 std::vector<Sticker> stickers, int columns);

} // namespace velmo
