#include "app/photos/crop_frame.h"

#include <QQuickWindow>
#include <QSGImageNode>

namespace velmo {

CropFrame::CropFrame(QQuickItem* parent) : QQuickItem(parent) {
    setFlag(ItemHasContents);
    setImplicitSize(PhotoCropper::frame, PhotoCropper::frame);
}

void CropFrame::componentComplete() {
    QQuickItem::componentComplete();
    connect(m_cropper, &PhotoCropper::moved, this, &QQuickItem::update);
}

QSGNode* CropFrame::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    auto* node = static_cast<QSGImageNode*>(old);
    if (!m_cropper->is_shown()) {
        delete node;
        return nullptr;
    }
    if (!node) {
        node = window()->createImageNode();
        node->setOwnsTexture(true);
        node->setFiltering(QSGTexture::Linear);
        m_drawn = 0;
    }
    if (std::exchange(m_drawn, m_cropper->picture().cacheKey()) != m_drawn)
        node->setTexture(window()->createTextureFromImage(m_cropper->picture()));
    node->setRect(m_cropper->place());
    return node;
}

} // namespace velmo
