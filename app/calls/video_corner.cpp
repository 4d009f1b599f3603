#include "app/calls/video_corner.h"

#include <QPainter>
#include <QPainterPath>

namespace velmo {

QImage VideoCorner::picture(QSize pixels, qreal pixel_ratio) const {
    QImage picture = transparent_picture(pixels, pixel_ratio);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    const QSizeF size = QSizeF(pixels) / pixel_ratio;
    QPainterPath corner;
    corner.addRect({{}, size});
    corner.addEllipse(QPointF(size.width(), size.height()), size.width(), size.height());
    painter.fillPath(corner, m_color);
    return picture;
}

} // namespace velmo
