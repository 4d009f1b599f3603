#include "app/ui/logo.h"

#include <QPainter>
#include <QSvgRenderer>

namespace velmo {

QImage logo_picture(QSize pixels) {
    QImage picture = transparent_picture(pixels, 1);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(Qt::black);
    const qreal radius = 0.22 * pixels.width();
    painter.drawRoundedRect(picture.rect(), radius, radius);
    QImage square = transparent_picture(pixels, 1);
    QPainter square_painter(&square);
    QSvgRenderer(QStringLiteral(":/logo.svg")).render(&square_painter);
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.drawImage(0, 0, square);
    return picture;
}

QImage Logo::picture(QSize pixels, qreal) const { return logo_picture(pixels); }

} // namespace velmo
