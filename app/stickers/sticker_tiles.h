#pragma once
#include "app/model/row_list.h"
#include "messenger/stickers.h"

#include <QSize>
#include <QVariant>

namespace velmo {

/// A sticker or a saved GIF in a grid, for QML.
struct StickerTile {
    Q_GADGET
    /// The `objectName` of the tile's element.
    Q_PROPERTY(QString name MEMBER name)
    /// The id of the sticker's set; empty for a GIF.
    Q_PROPERTY(QString set MEMBER set)
    Q_PROPERTY(QString sha MEMBER sha)
    Q_PROPERTY(QString emoji MEMBER emoji)

public:
    QString name;
    QString set;
    QString sha;
    QString emoji;
    QSize size; ///< full size of the picture

    bool operator==(const StickerTile&) const = default;
};

/// A row of a grid. The first row of each section carries its title.
struct TileRow {
    Q_GADGET
    Q_PROPERTY(QString heading MEMBER heading)
    Q_PROPERTY(int count READ count)

public:
    QString section; ///< prefix of the tiles' names
    int place = 0;   ///< row number within the section
    QString heading;
    std::vector<Sticker> stickers;

    int count() const { return static_cast<int>(stickers.size()); }
    /// The StickerTile in that column, or undefined if there is none.
    Q_INVOKABLE QVariant tile(int place) const;

    QString key() const { return section + ' ' + QString::number(place); }
    bool operator==(const TileRow&) const = default;
};

using TileRows = RowList<TileRow>;

/// Appends the rows of a section. An empty section gets one row for its title.
void add_section(std::vector<TileRow>& rows, const QString& section, const QString& heading,
                 std::vector<Sticker> stickers, int columns);

} // namespace velmo
