/*
 * Paints a single rounded rectangle over the whole image, measured in the item's units rather than
 * in pixels.
 */
#include "app/ui/pill.h"

#include <QPainter>

namespace velmo {

QImage Pill::picture(QSize pixels, qreal pixel_ratio) const {
    QImage picture = transparent_picture(pixels, pixel_ratio);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(m_color);
    const QRectF face({}, QSizeF(pixels) / pixel_ratio);
    // A face of 30 by 20 gets a radius of 10, which makes both ends half circles.
    const qreal radius = std::min(face.width(), face.height()) / 2;
    painter.drawRoundedRect(face, radius, radius);
    return picture;
}

} // namespace velmo
