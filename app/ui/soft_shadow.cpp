#include "app/ui/soft_shadow.h"

#include "app/ui/drawing.h"

#include <QQuickWindow>
#include <QSGNinePatchNode>
#include <QtMath>

#include <algorithm>
#include <cmath>

namespace velmo {

namespace {

constexpr int full_reach = 18; // how far the shadow goes beyond the parent
constexpr int full_drop = 5;   // how far it is shifted down
constexpr double strength = 0.22;

/// The distance of a point from the edge of a square with rounded corners, whose centre is at 0, 0. Negative
/// inside the square.
double distance_outside(double x, double y, double half_side, double radius) {
    const double over_x = std::abs(x) - half_side + radius;
    const double over_y = std::abs(y) - half_side + radius;
    return std::hypot(std::max(over_x, 0.0), std::max(over_y, 0.0)) +
           std::min(std::max(over_x, over_y), 0.0) - radius;
}

/// Small items get a smaller shadow, because the corners of a full one wouldn't fit next to each other.
int reach_around(const QSizeF& size, qreal radius) {
    const qreal room = std::min(size.width(), size.height()) / 2 - qCeil(radius) - 1;
    return std::clamp(qFloor(room), 1, full_reach);
}

/// The width of a corner including its shadow.
int corner_of(qreal radius, int reach) { return qCeil(radius) + 2 * reach; }

/// Draws the four corners around a single pixel, which is stretched later.
QImage draw_shadow(qreal radius, int reach) {
    const int corner = corner_of(radius, reach);
    QImage picture = transparent_picture(QSize(2 * corner + 1, 2 * corner + 1), 1);
    for (int y = 0; y < picture.height(); ++y) {
        auto* line = reinterpret_cast<QRgb*>(picture.scanLine(y));
        for (int x = 0; x < picture.width(); ++x) {
            const double outside = distance_outside(x - corner, y - corner, corner - reach, radius);
            const double depth = std::clamp(0.5 - outside / (2 * reach), 0.0, 1.0);
            line[x] = qRgba(0, 0, 0, qRound(255 * strength * depth * depth * (3 - 2 * depth)));
        }
    }
    return picture;
}

} // namespace

SoftShadow::SoftShadow(QQuickItem* parent) : QQuickItem(parent) {
    setFlag(ItemHasContents);
    setZ(-1);
    connect(this, &SoftShadow::changed, this, &QQuickItem::update);
}

QSGNode* SoftShadow::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    delete old;
    const int reach = reach_around(size(), m_radius);
    const int drop = full_drop * reach / full_reach;
    QSGNinePatchNode* node = window()->createNinePatchNode();
    node->setTexture(window()->createTextureFromImage(draw_shadow(m_radius, reach)));
    // A shadow has no sharp details, so it doesn't need the full resolution of the screen.
    node->setDevicePixelRatio(1);
    const int corner = corner_of(m_radius, reach);
    node->setPadding(corner, corner, corner, corner);
    node->setBounds(boundingRect().adjusted(-reach, drop - reach, reach, drop + reach));
    node->update();
    return node;
}

} // namespace velmo
