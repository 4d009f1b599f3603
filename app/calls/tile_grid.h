#pragma once
#include <QRectF>

namespace velmo {

/// Where the tiles of a call stand when they share a room.
struct TileGrid {
    static constexpr qreal gap = 12;

    int columns = 1;
    QSizeF tile;

    /// The largest tiles that fit. Calls through the server have upright ones.
    static TileGrid fit(QSizeF room, int count, bool upright);

    /// What all of them take.
    qreal height(int count) const;
    /// The place of one of them. The rows stand in the middle of the room, a shorter last one too.
    QRectF place(int index, QSizeF room, int count) const;
};

} // namespace velmo
