#include "app/calls/video_view.h"

#include "app/calls/call_videos.h"

#include <QQuickWindow>
#include <QSGImageNode>

namespace velmo {
namespace {

/// Wraps the picture without copying it. Its memory is reused for later pictures once nothing refers to it.
QImage image_of(std::shared_ptr<const VideoPicture> picture) {
    const auto* pixels = picture->pixels.data();
    const QSize size(picture->width, picture->height);
    return {pixels,
            size.width(),
            size.height(),
            qsizetype{4} * size.width(),
            QImage::Format_RGB32,
            [](void* held) { delete static_cast<std::shared_ptr<const VideoPicture>*>(held); },
            new std::shared_ptr<const VideoPicture>(std::move(picture))};
}

} // namespace

VideoView::VideoView(QQuickItem* parent) : QQuickItem(parent) {
    setFlag(ItemHasContents);
    connect(this, &VideoView::changed, this, &QQuickItem::update);
}

VideoView::~VideoView() { set_videos(nullptr); }

void VideoView::set_videos(CallVideos* videos) {
    if (m_videos == videos)
        return;
    if (m_videos)
        m_videos->remove(*this);
    m_videos = videos;
    if (m_videos)
        m_videos->add(*this);
    Q_EMIT changed();
}

void VideoView::set_peer(const QString& peer) {
    if (m_peer == peer)
        return;
    m_peer = peer;
    clear();
    Q_EMIT changed();
}

CallVideo::Room VideoView::room() const {
    const QSize pixels = (size() * (window() ? window()->effectiveDevicePixelRatio() : 1)).toSize();
    return {.width = pixels.width(), .height = pixels.height(), .covered = m_cover};
}

bool VideoView::is_on_show() const {
    return isVisible() && !size().isEmpty() && window() && window()->isExposed();
}

void VideoView::show(CallVideo::Frame frame) {
    const QSizeF before = video_size();
    m_frame = std::move(frame);
    m_fresh = true;
    update();
    if (video_size() != before)
        Q_EMIT videoSizeChanged();
}

void VideoView::clear() {
    if (m_frame.picture)
        show({});
}

void VideoView::geometryChange(const QRectF& now, const QRectF& before) {
    QQuickItem::geometryChange(now, before);
    update();
}

QSGNode* VideoView::updatePaintNode(QSGNode* old, UpdatePaintNodeData*) {
    auto* node = static_cast<QSGImageNode*>(old);
    if (!m_frame.picture || size().isEmpty()) {
        delete node;
        return nullptr;
    }
    if (!node) {
        node = window()->createImageNode();
        node->setOwnsTexture(true);
        node->setFiltering(QSGTexture::Linear);
        m_fresh = true;
    }
    if (std::exchange(m_fresh, false)) {
        node->setTexture(
            window()->createTextureFromImage(image_of(m_frame.picture), QQuickWindow::TextureIsOpaque));
        ++m_drawn;
    }
    node->setTextureCoordinatesTransform(m_mirrored ? QSGImageNode::MirrorHorizontally
                                                    : QSGImageNode::NoTransform);
    const QSizeF whole(m_frame.picture->width, m_frame.picture->height);
    if (m_cover) { // shows a part of the picture, which needs no clipping
        const QSizeF part = size().scaled(whole, Qt::KeepAspectRatio);
        node->setSourceRect(
            {QPointF(whole.width() - part.width(), whole.height() - part.height()) / 2, part});
        node->setRect(boundingRect());
    } else {
        const QSizeF fitted = whole.scaled(size(), Qt::KeepAspectRatio);
        node->setSourceRect({{}, whole});
        node->setRect({QPointF(width() - fitted.width(), height() - fitted.height()) / 2, fitted});
    }
    return node;
}

} // namespace velmo
