/*
 * Paints the SVG resource over a transparent image with a pixel ratio of 1, so it spans all the
 * pixels.
 */
#include "app/ui/logo.h"

#include <QPainter>
#include <QSvgRenderer>

namespace velmo {

QImage logo_picture(QSize pixels) {
    QImage picture = transparent_picture(pixels, 1);
    QPainter painter(&picture);
    QSvgRenderer(QStringLiteral(":/logo.svg")).render(&painter);
    return picture;
}

QImage Logo::picture(QSize pixels, qreal) const { return logo_picture(pixels); }

} // namespace velmo
