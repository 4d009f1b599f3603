#include "app/ui/picture.h"

#include <QPainter>
#include <QPainterPath>

#include <algorithm>

namespace velmo {

void Picture::set_image(const QImage& image) {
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
    const QSizeF size = QSizeF(m_image.size()).scaled(room.size(), Qt::KeepAspectRatioByExpanding);
    QPainter painter(&picture);
    painter.setRenderHints(QPainter::Antialiasing | QPainter::SmoothPixmapTransform);
    QTransform place;
    place.translate((room.width() - size.width()) / 2, (room.height() - size.height()) / 2);
    place.scale(size.width() / m_image.width(), size.height() / m_image.height());
    QBrush brush(m_image);
    brush.setTransform(place);
    painter.setPen(Qt::NoPen);
    painter.setBrush(brush);
    painter.drawRoundedRect(room, m_radius, m_radius);
    return picture;
}

} // namespace velmo
