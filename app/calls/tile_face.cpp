#include "app/calls/tile_face.h"

#include "app/ui/avatar.h"

#include <QLineF>
#include <QPainter>

#include <cmath>

namespace velmo {

QImage TileFace::picture(QSize pixels, qreal pixel_ratio) const {
    QImage picture = transparent_picture(pixels, pixel_ratio);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    const QRectF face({}, QSizeF(pixels) / pixel_ratio);
    // The gradient runs from corner to corner, slightly slanted.
    QLineF down = QLineF::fromPolar(1, 290);
    const QPointF direction = down.p2();
    const qreal reach =
        (std::abs(direction.x()) * face.width() + std::abs(direction.y()) * face.height()) / 2;
    QLinearGradient colours(face.center() - direction * reach, face.center() + direction * reach);
    const float hue = static_cast<float>(hue_of(m_identity)) / 360;
    colours.setColorAt(0, QColor::fromHslF(hue, 0.45F, 0.32F));
    colours.setColorAt(1, QColor::fromHslF(std::fmod(hue + 0.08F, 1.F), 0.5F, 0.18F));
    painter.setPen(Qt::NoPen);
    painter.setBrush(colours);
    painter.drawRoundedRect(face, m_radius, m_radius);
    return picture;
}

} // namespace velmo
