#include "app/ui/drawing.h"

#include <QQuickWindow>
#include <QSGImageNode>

namespace velmo {

Drawing::Drawing(qreal side, QQuickItem* parent) : QQuickItem(parent) {
    setFlag(ItemHasContents);
    setImplicitSize(side, side);
    connect(this, &Drawing::changed, this, &Drawing::redraw);
}

void Drawing::set_side(qreal side) {
    if (side == implicitWidth())
        return;
    setImplicitSize(side, side);
    Q_EMIT changed();
}

void Drawing::redraw() {
    m_stale = true;
    update();
}

QSGNode* Drawing::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    const qreal ratio = window()->effectiveDevicePixelRatio();
    const QSize pixels = (size() * ratio).toSize();
    auto* node = static_cast<QSGImageNode*>(old);
    if (pixels.isEmpty()) {
        delete node;
        return nullptr;
    }
    if (!node) {
        node = window()->createImageNode();
        node->setOwnsTexture(true);
        // The picture already has the screen's resolution, and must not be blurred if the item lies between
        // two pixels.
        node->setFiltering(QSGTexture::Nearest);
        m_stale = true;
    }
    if (m_stale) {
        node->setTexture(
            window()->createTextureFromImage(picture(pixels, ratio), QQuickWindow::TextureCanUseAtlas));
        m_stale = false;
    }
    node->setRect(QRectF({}, QSizeF(pixels) / ratio));
    return node;
}

void Drawing::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    if (now.size() != before.size())
        redraw();
}

void Drawing::itemChange(ItemChange change, const ItemChangeData& data) {
    QQuickItem::itemChange(change, data);
    if (change == ItemDevicePixelRatioHasChanged)
        redraw();
}

QImage transparent_picture(QSize pixels, qreal pixel_ratio) {
    QImage picture(pixels, QImage::Format_ARGB32_Premultiplied);
    picture.setDevicePixelRatio(pixel_ratio);
    picture.fill(Qt::transparent);
    return picture;
}

} // namespace velmo
