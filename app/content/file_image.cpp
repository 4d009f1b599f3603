#include "app/content/file_image.h"

#include <QQuickWindow>

#include <cmath>

namespace velmo {

FileImage::FileImage(QQuickItem* parent) : Picture(parent) {}

FileImage::~FileImage() = default;

void FileImage::set_file(const QVariant& file) {
    const auto before = std::exchange(m_file, file.value<ChatFile>());
    const bool is_another = !before.message || !m_file.message || before.id() != m_file.id();
    if (is_another) {
        m_is_read = false;
        m_movement.reset();
        set_image(m_file.message ? m_file.small_picture() : QImage());
    }
    // Now that it has changed, it may be readable.
    if (!m_is_read)
        forget();
    Q_EMIT fileChanged();
    load();
}

void FileImage::componentComplete() {
    Picture::componentComplete();
    load();
}

void FileImage::geometryChange(const QRectF& now, const QRectF& before) {
    Picture::geometryChange(now, before);
    load();
}

void FileImage::itemChange(ItemChange change, const ItemChangeData& data) {
    Picture::itemChange(change, data);
    if (change == ItemSceneChange) {
        disconnect(m_activity);
        if (data.window)
            m_activity = connect(data.window, &QWindow::activeChanged, this, &FileImage::play_or_rest);
    }
    if (change == ItemSceneChange || change == ItemVisibleHasChanged ||
        change == ItemDevicePixelRatioHasChanged)
        load();
}

/// Asks for the picture as long as it can be seen.
void FileImage::load() {
    play_or_rest();
    if (!isComponentComplete() || !m_pictures)
        return;
    const bool can_be_seen = window() && isVisible() && m_file.message && m_file.is_here();
    const QSize wanted = can_be_seen ? wanted_size() : QSize();
    if (wanted == m_asked)
        return;
    m_asked = wanted;
    if (wanted.isEmpty())
        forget();
    else
        m_pictures->show(this, m_file.view(), wanted, [this](const FilePicture& picture) { show(picture); });
}

void FileImage::forget() {
    m_asked = {};
    if (m_pictures)
        m_pictures->forget(this);
}

/// As large as the part of it that can be seen needs.
QSize FileImage::wanted_size() const {
    constexpr QSize most(1600, 1600);
    const auto shape = m_file.picture_size();
    if (!shape)
        return most / 2;
    const QSizeF shown = QSizeF(*shape).scaled(size(), Qt::KeepAspectRatioByExpanding);
    const qreal ratio = window()->effectiveDevicePixelRatio();
    return QSize(qCeil(shown.width() * ratio), qCeil(shown.height() * ratio)).boundedTo(most);
}

void FileImage::show(const FilePicture& picture) {
    if (picture.still.isNull())
        return;
    m_is_read = true;
    set_image(picture.still);
    if (!picture.moving)
        return;
    m_movement = std::make_unique<MovingPicture>(picture.moving, picture.still.size());
    connect(m_movement.get(), &MovingPicture::moved, this, &FileImage::set_image);
    play_or_rest();
}

void FileImage::play_or_rest() {
    if (m_movement)
        m_movement->set_playing(window() && window()->isActive() && isVisible());
}

} // namespace velmo
