#include "app/calls/screen_zoom.h"

#include <algorithm>

namespace velmo {
namespace {

QPointF middle_of(QSizeF size) { return {size.width() / 2, size.height() / 2}; }

} // namespace

qreal ScreenZoom::fit() const {
    return std::min(m_view.width() / m_video.width(), m_view.height() / m_video.height());
}

QSizeF ScreenZoom::size_at(qreal factor) const {
    return m_video.isEmpty() ? QSizeF() : m_video * (fit() * factor);
}

QPointF ScreenZoom::within_limits(QPointF shift, qreal factor) const {
    const QSizeF surplus = (size_at(factor) - m_view) / 2;
    const qreal x = std::max(surplus.width(), 0.);
    const qreal y = std::max(surplus.height(), 0.);
    return {std::clamp(shift.x(), -x, x), std::clamp(shift.y(), -y, y)};
}

QRectF ScreenZoom::place() const {
    const QSizeF size = size_at(m_factor);
    const QPointF middle = middle_of(m_view) + within_limits(m_shift, m_factor);
    return {middle - middle_of(size), size};
}

void ScreenZoom::zoomTo(qreal factor, QPointF anchor) {
    if (m_video.isEmpty() || m_view.isEmpty())
        return;
    constexpr qreal largest = 8;
    const qreal next = std::clamp(factor, 1., std::max(4 / fit(), largest));
    const QPointF from_middle = anchor - middle_of(m_view);
    const QPointF shift = within_limits(m_shift, m_factor);
    m_shift = within_limits(from_middle - (from_middle - shift) * (next / m_factor), next);
    m_factor = next;
    Q_EMIT changed();
}

void ScreenZoom::step(Step step) {
    constexpr qreal one_step = 1.5;
    const auto wanted = [&] {
        switch (step) {
        case In:
            return m_factor * one_step;
        case Out:
            return m_factor / one_step;
        case ActualSize:
            return m_video.isEmpty() ? 1 : 1 / fit();
        case Fit:
            break;
        }
        return 1.;
    };
    zoomTo(wanted(), middle_of(m_view));
}

void ScreenZoom::moveBy(qreal x, qreal y) {
    m_shift = within_limits(within_limits(m_shift, m_factor) + QPointF(x, y), m_factor);
    Q_EMIT changed();
}

void ScreenZoom::reset() {
    m_factor = 1;
    m_shift = {};
    Q_EMIT changed();
}

} // namespace velmo
