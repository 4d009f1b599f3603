/*
 * Paints a badge in the colour of the surroundings and a smaller dot on top, whose shape and
 * colour depend on the presence. The helpers for idle and do not disturb paint with the ring
 * colour again, which makes parts of the dot look cut out. They rely on picture() having turned
 * outlines off.
 */
#include "app/ui/presence_dot.h"

#include "app/ui/theme.h"

#include <QPainter>

namespace velmo {

namespace {

QRectF centred(QPointF centre, qreal width, qreal height) {
    return {centre.x() - width / 2, centre.y() - height / 2, width, height};
}

void draw_idle(QPainter& painter, QRectF dot, const QColor& ring) {
    painter.setBrush(theme().yellow());
    painter.drawEllipse(dot);
    // Cover a part of the dot, so that a crescent remains.
    const qreal cut = 0.62 * dot.width();
    // For a dot 10 wide, the covering circle is 6.2 wide and begins 0.8 outside the top left, so
    // it reaches 5.4 into the dot.
    const qreal out = 0.08 * dot.width();
    painter.setBrush(ring);
    painter.drawEllipse(QRectF(dot.left() - out, dot.top() - out, cut, cut));
}

void draw_do_not_disturb(QPainter& painter, QRectF dot, const QColor& ring) {
    painter.setBrush(theme().red());
    painter.drawEllipse(dot);
    // At a size of 11 the dot is 7.92 wide, and a fifth of that is under 2, so the minimum
    // applies.
    const QRectF bar = centred(dot.center(), 0.56 * dot.width(), std::max(0.2 * dot.width(), 2.0));
    painter.setBrush(ring);
    painter.drawRoundedRect(bar, bar.height() / 2, bar.height() / 2);
}

void draw_offline(QPainter& painter, QRectF dot, qreal size) {
    const qreal line = std::max(0.16 * size, 1.5);
    // A pen paints half its width on either side of the outline, so the circle is drawn smaller to
    // stay within the dot.
    const qreal half = line / 2;
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(QColor::fromRgbF(0.55F, 0.55F, 0.55F), line));
    painter.drawEllipse(dot.adjusted(half, half, -half, -half));
}

} // namespace

PresenceDot::PresenceDot(QQuickItem* parent) : Drawing(11, parent) {
    // The colours are read from the theme during painting, so a new theme counts as a change of
    // this item.
    connect(&theme(), &Theme::changed, this, &PresenceDot::changed);
}

QImage PresenceDot::picture(QSize pixels, qreal pixel_ratio) const {
    QImage picture = transparent_picture(pixels, pixel_ratio);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    const qreal size = pixels.width() / pixel_ratio;
    const QRectF badge(0, 0, size, size);
    painter.setBrush(m_ring);
    painter.drawEllipse(badge);
    // This leaves 0.14 of the size as a ring on each side.
    const QRectF dot = centred(badge.center(), 0.72 * size, 0.72 * size);
    switch (m_presence) {
    case Idle:
        draw_idle(painter, dot, m_ring);
        break;
    case DoNotDisturb:
        draw_do_not_disturb(painter, dot, m_ring);
        break;
    case Offline:
        draw_offline(painter, dot, size);
        break;
    default:
        painter.setBrush(theme().green());
        painter.drawEllipse(dot);
    }
    return picture;
}

} // namespace velmo
