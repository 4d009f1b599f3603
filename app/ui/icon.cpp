#include "app/ui/icon.h"

#include <QCache>
#include <QPainter>
#include <QSvgRenderer>

namespace velmo {

namespace {

QImage draw_icon(const QString& name, QSize pixels, const QColor& colour) {
    QImage picture = transparent_picture(pixels, 1);
    QSvgRenderer drawing(":/icons/" + name + ".svg");
    if (!drawing.isValid()) {
        qWarning("There is no icon called '%s'", qUtf8Printable(name));
        return picture;
    }
    QPainter painter(&picture);
    drawing.render(&painter);
    // Tint the icon as a whole, so that lines don't look darker where they cross if the colour is
    // transparent.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(picture.rect(), colour);
    return picture;
}

} // namespace

QImage Icon::picture(QSize pixels, qreal) const {
    if (m_name.isEmpty())
        return transparent_picture(pixels, 1);
    // Lists show the same few icons again and again. This needs no lock, because two windows never draw at
    // the same time.
    static QCache<QString, QImage> drawn(256);
    const QString key =
        QStringLiteral("%1 %2 %3").arg(m_name).arg(pixels.width()).arg(m_colour.rgba(), 0, 16);
    if (const QImage* known = drawn.object(key))
        return *known;
    const QImage picture = draw_icon(m_name, pixels, m_colour);
    drawn.insert(key, new QImage(picture));
    return picture;
}

} // namespace velmo
