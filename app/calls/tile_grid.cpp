#include "app/calls/tile_grid.h"

#include <algorithm>

namespace velmo {
namespace {

int rows_of(int count, int columns) { return (count + columns - 1) / columns; }

/// The length of each of `count` tiles that share `length`, with gaps between them.
qreal share(qreal length, int count) { return (length - TileGrid::gap * (count - 1)) / count; }

TileGrid upright_tiles(QSizeF room, int count) {
    constexpr qreal least_height = 60;
    constexpr qreal least_width = 45;
    int columns = count < 2 ? 1 : count < 5 ? 2 : count < 10 ? 3 : 4;
    // In a low area, more tiles go side by side.
    while (columns < count && share(room.height(), rows_of(count, columns)) < least_height &&
           share(room.width(), columns + 1) >= least_width)
        ++columns;
    const qreal height = std::max(share(room.height(), rows_of(count, columns)), least_height);
    const qreal shape = count == 1 ? 9. / 16 : 3. / 4;
    const qreal width = std::max(std::min(share(room.width(), columns), height * shape), 1.);
    return {.columns = columns, .tile = {width, width / shape}};
}

} // namespace

TileGrid TileGrid::fit(QSizeF room, int count, bool upright) {
    if (upright)
        return upright_tiles(room, count);
    constexpr qreal shape = 16. / 9;
    TileGrid best{.columns = 1, .tile = {1, 1 / shape}};
    for (int columns = 1; columns <= count; ++columns) {
        const qreal height = share(room.height(), rows_of(count, columns));
        const qreal width = std::min(share(room.width(), columns), height * shape);
        if (width > best.tile.width())
            best = {.columns = columns, .tile = {width, width / shape}};
    }
    return best;
}

qreal TileGrid::height(int count) const { return rows_of(count, columns) * (tile.height() + gap) - gap; }

QRectF TileGrid::place(int index, QSizeF room, int count) const {
    const int row = index / columns;
    const int rows = rows_of(count, columns);
    const int in_row = row + 1 < rows ? columns : count - row * columns;
    const QSizeF step(tile.width() + gap, tile.height() + gap);
    const qreal left = (room.width() - in_row * step.width() + gap) / 2;
    // Tiles that don't fit start at the top, and the user scrolls to the rest.
    const qreal top = std::max((room.height() - rows * step.height() + gap) / 2, 0.);
    return {QPointF(left + index % columns * step.width(), top + row * step.height()), tile};
}

} // namespace velmo
