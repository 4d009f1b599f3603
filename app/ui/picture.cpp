/*
 * Scales an image to its item with its proportions kept, centres it, and paints it either whole or
 * cropped to a rounded rectangle.
 */
#include "app/ui/picture.h"

#include <QPainter>
#include <QPainterPath>

#include <algorithm>

namespace velmo {

void Picture::set_image(const QImage& image) {
    // Copies that share their pixels have the same key, so this needs no comparison of pixels.
    if (image.cacheKey() == m_image.cacheKey())
        return;
    m_image = image;
    Q_EMIT changed();
}

QImage Picture::picture(QSize pixels, qreal pixel_ratio) const {
    QImage picture = transparent_picture(pixels, pixel_ratio);
    if (m_image.isNull())
        return picture;
    const QRectF room({}, QSizeF(pixels) / pixel_ratio);
    const auto mode = m_whole ? Qt::KeepAspectRatio : Qt::KeepAspectRatioByExpanding;
    const QSizeF size = QSizeF(m_image.size()).scaled(room.size(), mode);
    // An image of 200 by 100 in a room of 40 by 40 becomes 80 by 40 at (-20, 0), or 40 by 20 at
    // (0, 10) if whole.
    const QPointF corner((room.width() - size.width()) / 2, (room.height() - size.height()) / 2);
    QPainter painter(&picture);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    if (m_whole) {
        painter.drawImage(QRectF(corner, size), m_image);
        return picture;
    }
    QTransform place;
    place.translate(corner.x(), corner.y());
    place.scale(size.width() / m_image.width(), size.height() / m_image.height());
    // As a brush, the image is cropped by the shape that it fills.
    QBrush brush(m_image);
    brush.setTransform(place);
    painter.setPen(Qt::NoPen);
    painter.setBrush(brush);
    painter.drawRoundedRect(room, m_radius, m_radius);
    return picture;
}

} // namespace velmo
