/*
 * Lists the user's sticker sets and counts the saved GIFs. Each change of the collection reads
 * everything again and hands the complete rows to the model, so no row is updated on its own.
 */
#include "app/stickers/own_sets.h"

#include "app/stickers/telegram_link.h"

namespace velmo {
namespace {

OwnSet row_of(const StickerSet& set, std::vector<Sticker> stickers) {
    QString detail = QString("%1 stickers").arg(set.count);
    if (is_from_telegram(set.id))
        detail += " · " + telegram_link(set.id);
    // This row is built only to get the set's first tile from it.
    const TileRow line{.section = "set", .place = 0, .heading = {}, .stickers = std::move(stickers)};
    return {.id = QString::fromStdString(set.id),
            .title = QString::fromStdString(set.title),
            .detail = detail,
            .tile = line.tile(0)};
}

} // namespace

// QML calls this after it has set the properties; in the constructor, m_collection is still null.
void OwnSets::componentComplete() {
    connect(m_collection, &StickerCollection::changed, this, &OwnSets::read);
    read();
}

void OwnSets::read() {
    const Messenger& messenger = m_collection->messenger();
    std::vector<OwnSet> rows;
    // A failed read counts as empty: no rows, or a row without stickers.
    for (const StickerSet& set : views::sticker_sets(messenger).value_or(std::vector<StickerSet>()))
        rows.push_back(row_of(set, views::stickers_of(messenger, set.id).value_or(std::vector<Sticker>())));
    m_rows.show(std::move(rows));
    m_gifs = static_cast<int>(views::saved_gifs(messenger).value_or(std::vector<SavedGif>()).size());
    Q_EMIT changed();
}

} // namespace velmo
