#include "app/stickers/sticker_image.h"

namespace velmo {

void StickerImage::set_tile(const QVariant& tile) {
    const auto before = std::exchange(m_tile, tile.value<StickerTile>());
    if (before.set == m_tile.set && before.sha == m_tile.sha)
        return;
    replace({});
    Q_EMIT tileChanged();
    load();
}

void StickerImage::set_moving(bool moving) {
    if (std::exchange(m_is_moving, moving) == moving)
        return;
    replace(image());
    Q_EMIT tileChanged();
    load();
}

void StickerImage::ask(QSize wanted, StoredPictures::Take take) {
    m_pictures->show(this, m_tile, m_is_moving, wanted, std::move(take));
}

} // namespace velmo
