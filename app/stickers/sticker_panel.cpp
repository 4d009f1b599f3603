/*
 * Fills the grid and section models of the panel from the messenger. A change of the collection,
 * the tab or a column count leads to read(), which rebuilds the rows of the open tab only; the
 * other tab is read when it is opened.
 */
#include "app/stickers/sticker_panel.h"

namespace velmo {

// Static, so a newly created panel starts on the tab chosen in an earlier one.
StickerPanel::Tab StickerPanel::s_tab = Stickers;

void StickerPanel::componentComplete() {
    // QML assigns the properties before this call, and their setters already call read(). The flag
    // holds those reads back until the required collection is there.
    m_is_complete = true;
    connect(m_collection, &StickerCollection::changed, this, &StickerPanel::read);
    read();
}

void StickerPanel::set_tab(Tab tab) {
    s_tab = tab;
    read();
    Q_EMIT tabChanged();
}

void StickerPanel::set_sticker_columns(int columns) {
    // The rows are cut to the column count, so a new count means building them again.
    if (std::exchange(m_sticker_columns, columns) != columns)
        read();
}

void StickerPanel::set_gif_columns(int columns) {
    if (std::exchange(m_gif_columns, columns) != columns)
        read();
}

/// Reads only the tab that is open.
void StickerPanel::read() {
    if (!m_is_complete)
        return;
    if (s_tab == Gifs)
        read_gifs();
    else
        read_stickers();
    Q_EMIT changed();
}

void StickerPanel::read_stickers() {
    const Messenger& messenger = m_collection->messenger();
    const auto sets = views::sticker_sets(messenger).value_or(std::vector<StickerSet>());
    m_has_sets = !sets.empty();
    std::vector<TileRow> rows;
    std::vector<StickerSection> sections;
    // Remembers the index of the section's first row before adding to it. With 5 columns, a first
    // section of 12 stickers takes rows 0 to 2, so the next section starts at row 3. rows[first]
    // exists even for an empty set, since add_section() adds at least one row.
    const auto add = [&](const QString& id, const QString& title, std::vector<Sticker> stickers) {
        const auto first = rows.size();
        add_section(rows, "st-" + id, title, std::move(stickers), m_sticker_columns);
        const QVariant tile = rows[first].tile(0);
        sections.push_back(
            {.id = id,
             .title = title,
             .is_recent = id == "recent",
             .row = static_cast<int>(first),
             .first = tile.isValid() ? std::optional(tile.value<StickerTile>()) : std::nullopt});
    };
    // Recent stickers are shown only if the user has sets.
    if (auto recent = views::recent_stickers(messenger); m_has_sets && recent && !recent->empty())
        add("recent", "Recent", std::move(*recent));
    for (const StickerSet& set : sets)
        add(QString::fromStdString(set.id), QString::fromStdString(set.title),
            views::stickers_of(messenger, set.id).value_or(std::vector<Sticker>()));
    m_stickers.show(std::move(rows));
    m_sections.show(std::move(sections));
}

void StickerPanel::read_gifs() {
    std::vector<Sticker> tiles;
    // The empty set id marks the tile as a GIF, which StickerPictures::show() relies on.
    for (auto& gif : views::saved_gifs(m_collection->messenger()).value_or(std::vector<SavedGif>()))
        tiles.push_back(
            {.set = {}, .sha = std::move(gif.sha), .emoji = {}, .width = gif.width, .height = gif.height});
    std::vector<TileRow> rows;
    // add_section() would add a row even for an empty list, and has_gifs() would then be true.
    if (!tiles.empty())
        add_section(rows, "gif", {}, std::move(tiles), m_gif_columns);
    m_gifs.show(std::move(rows));
}

} // namespace velmo
