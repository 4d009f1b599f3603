#include "app/files/stored_image.h"

#include <QQuickWindow>

#include <cmath>

namespace velmo {

StoredImage::StoredImage(QQuickItem* parent) : Picture(parent) {}

StoredImage::~StoredImage() = default;

void StoredImage::replace(const QImage& meanwhile) {
    forget();
    m_is_read = false;
    m_movement.reset();
    set_image(meanwhile);
}

void StoredImage::componentComplete() {
    Picture::componentComplete();
    load();
}

void StoredImage::geometryChange(const QRectF& now, const QRectF& before) {
    Picture::geometryChange(now, before);
    load();
}

void StoredImage::itemChange(ItemChange change, const ItemChangeData& data) {
    Picture::itemChange(change, data);
    if (change == ItemSceneChange) {
        disconnect(m_activity);
        if (data.window)
            m_activity = connect(data.window, &QWindow::activeChanged, this, &StoredImage::play_or_rest);
    }
    if (change == ItemSceneChange || change == ItemVisibleHasChanged ||
        change == ItemDevicePixelRatioHasChanged)
        load();
}

void StoredImage::load() {
    play_or_rest();
    if (!isComponentComplete())
        return;
    const bool can_be_seen = window() && isVisible() && source();
    const QSize wanted = can_be_seen ? wanted_size() : QSize();
    if (wanted == m_asked)
        return;
    if (wanted.isEmpty())
        return forget();
    m_asked = wanted;
    m_where = source();
    ask(wanted, [this](const FilePicture& picture) { show(picture); });
}

/// The size that the visible part needs to look sharp.
QSize StoredImage::wanted_size() const {
    constexpr QSize most(1600, 1600);
    if (!is_whole() && full_size().isEmpty())
        return most / 2;
    const QSizeF shown =
        is_whole() ? size() : QSizeF(full_size()).scaled(size(), Qt::KeepAspectRatioByExpanding);
    const qreal ratio = window()->effectiveDevicePixelRatio();
    return QSize(qCeil(shown.width() * ratio), qCeil(shown.height() * ratio)).boundedTo(most);
}

void StoredImage::forget() {
    m_asked = {};
    if (m_where)
        m_where->forget(this);
}

void StoredImage::show(const FilePicture& picture) {
    if (picture.still.isNull())
        return;
    m_is_read = true;
    set_image(picture.still);
    if (!picture.moving)
        return;
    m_movement = std::make_unique<MovingPicture>(picture.moving, picture.still.size());
    connect(m_movement.get(), &MovingPicture::moved, this, &StoredImage::set_image);
    play_or_rest();
}

void StoredImage::play_or_rest() {
    if (m_movement)
        m_movement->set_playing(window() && window()->isActive() && isVisible());
}

} // namespace velmo
