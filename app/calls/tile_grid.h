#pragma once
#include <QRectF>

namespace velmo {

/// Arranges the tiles of a call when they share the available space.
struct TileGrid {
    static constexpr qreal gap = 12;

    int columns = 1;
    QSizeF tile;

    /// The largest tiles that fit. Server calls use upright ones.
    static TileGrid fit(QSizeF room, int count, bool upright);

    /// The height of all tiles together.
    qreal height(int count) const;
    /// The position of a tile. Rows are centred, including a shorter last one.
    QRectF place(int index, QSizeF room, int count) const;
};

} // namespace velmo
