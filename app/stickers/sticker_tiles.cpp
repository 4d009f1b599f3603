/*
 * Cuts a section's stickers into grid rows, and turns a sticker into a tile for QML when one is
 * asked for.
 */
#include "app/stickers/sticker_tiles.h"

#include <algorithm>
#include <iterator>

namespace velmo {

QVariant TileRow::tile(int place) const {
    // The last row of a section may be shorter than the grid. `place` must not be negative, as
    // only the upper end is checked.
    if (place >= count())
        return {};
    const Sticker& sticker = stickers[static_cast<std::size_t>(place)];
    const QString sha = QString::fromStdString(sticker.sha);
    // The section prefix tells apart the same sticker under two headings, such as the recent ones
    // and its own set.
    return QVariant::fromValue(StickerTile{.name = section + '-' + sha,
                                           .set = QString::fromStdString(sticker.set),
                                           .sha = sha,
                                           .emoji = QString::fromStdString(sticker.emoji.value_or("")),
                                           .size = {sticker.width, sticker.height}});
}

void add_section(std::vector<TileRow>& rows, const QString& section, const QString& heading,
                 std::vector<Sticker> stickers, int columns) {
    auto next = stickers.begin();
    int place = 0;
    // The body runs before the check, so an empty section still gets its row. `columns` must be at
    // least 1, or `next` would never advance.
    do {
        // Twelve stickers in 5 columns give rows of 5, 5 and 2.
        const auto end = next + std::min<std::ptrdiff_t>(columns, stickers.end() - next);
        rows.push_back({.section = section,
                        .place = place,
                        .heading = place == 0 ? heading : QString(),
                        .stickers = {std::make_move_iterator(next), std::make_move_iterator(end)}});
        next = end;
        ++place;
    } while (next != stickers.end());
}

} // namespace velmo
