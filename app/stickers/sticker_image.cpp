/*
 * Draws one sticker or GIF, either bare or on a rounded background with a gap around it. Changing
 * the tile or the moving flag triggers a new load, which asks StickerPictures for a picture that
 * fits inside the gap.
 */
#include "app/stickers/sticker_image.h"

#include <QPainter>
#include <QQuickWindow>

namespace velmo {

namespace {

constexpr qreal placeholder_corners = 8;

} // namespace

void StickerImage::set_tile(const QVariant& tile) {
    const auto before = std::exchange(m_tile, tile.value<StickerTile>());
    // Only the set and the sha decide which picture is shown. The new tile is stored even if just
    // its name or emoji differs, but nothing is reloaded.
    if (before.set == m_tile.set && before.sha == m_tile.sha)
        return;
    // Clears the old picture first, so it isn't shown for the new tile while that one loads.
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
    // The gap lies on both sides and is scaled to device pixels: a gap of 4 at a ratio of 2 takes
    // 16 pixels off each dimension.
    const int gaps = qRound(2 * m_gap * window()->effectiveDevicePixelRatio());
    m_pictures->show(this, m_tile, m_is_moving, wanted - QSize(gaps, gaps), std::move(take));
}

QImage StickerImage::picture(QSize pixels, qreal pixel_ratio) const {
    if (m_face.alpha() == 0)
        return StoredImage::picture(pixels, pixel_ratio);
    QImage tile = transparent_picture(pixels, pixel_ratio);
    // The painter works in logical units, so the pixel size is divided by the ratio here and
    // multiplied again for the inner picture.
    const QRectF all({}, QSizeF(pixels) / pixel_ratio);
    const QRectF inside = all.adjusted(m_gap, m_gap, -m_gap, -m_gap);
    QPainter painter(&tile);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(m_face);
    painter.drawRoundedRect(all, radius(), radius());
    // Without a picture, the inner area gets a second coat of the face colour, which stands out if
    // that colour is translucent.
    if (!image().isNull())
        painter.drawImage(inside.topLeft(),
                          StoredImage::picture((inside.size() * pixel_ratio).toSize(), pixel_ratio));
    else if (m_gap > 0)
        painter.drawRoundedRect(inside, placeholder_corners, placeholder_corners);
    return tile;
}

} // namespace velmo
