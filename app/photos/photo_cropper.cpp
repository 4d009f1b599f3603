#include "app/photos/photo_cropper.h"

#include "app/model/window_thread.h"
#include "messenger/groups.h"
#include "messenger/photos.h"
#include "platform/desktop/pictures.h"

#include <QFile>
#include <QFileInfo>

#include <algorithm>
#include <cmath>

namespace velmo {
namespace {

constexpr QSize largest_picture(1024, 1024);
constexpr qint64 largest_file = 100'000'000;
constexpr std::size_t largest_photo = 24'000;

QImage read_picture(const QString& path) {
    QFile file(path);
    if (!QFileInfo(path).isFile() || file.size() > largest_file || !file.open(QIODevice::ReadOnly))
        return {};
    const QByteArray bytes = file.readAll();
    return pictures::read({reinterpret_cast<const std::uint8_t*>(bytes.data()), std::size_t(bytes.size())},
                          largest_picture);
}

} // namespace

Bytes photo_of(const QImage& picture, QRect square) {
    const QImage part = picture.copy(square);
    for (const int side : {256, 200, 160}) {
        const QImage small = part.scaled(side, side, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
        for (const int quality : {85, 75, 65, 55, 45}) {
            auto photo = pictures::bare_jpeg(small, quality);
            if (!photo.empty() && photo.size() <= largest_photo)
                return photo;
        }
    }
    return {};
}

PhotoCropper::PhotoCropper(AppModel& app) : m_app(&app) {
    connect(this, &Errand::done, this, &PhotoCropper::close);
}

void PhotoCropper::openFile(const QUrl& file, const QString& group) {
    in_background(
        this, [path = file.toLocalFile()] { return read_picture(path); },
        [this, group](const QImage& picture) { show(picture, group); });
}

void PhotoCropper::show(const QImage& picture, const QString& group) {
    if (picture.isNull()) {
        Q_EMIT refused("That isn't a picture velmo can open.");
        return;
    }
    m_picture = picture;
    m_group = group;
    m_offset = {};
    m_is_too_large = false;
    set_zoom(1);
    forget_failure();
    Q_EMIT shownChanged();
}

void PhotoCropper::close() {
    m_picture = {};
    Q_EMIT shownChanged();
}

QRectF PhotoCropper::place() const {
    const qreal scale = frame / std::min(m_picture.width(), m_picture.height()) * m_zoom;
    QRectF place({}, QSizeF(m_picture.size()) * scale);
    place.moveCenter(QPointF(frame / 2, frame / 2) + m_offset);
    return place;
}

void PhotoCropper::set_zoom(qreal zoom) {
    if (!is_shown() || std::isnan(zoom))
        return;
    m_zoom = std::clamp(zoom, 1.0, 5.0);
    moveBy(0, 0);
}

/// Moves the picture only as far as it still fills the frame.
void PhotoCropper::moveBy(qreal x, qreal y) {
    if (!is_shown())
        return;
    const QSizeF room = (place().size() - QSizeF(frame, frame)) / 2;
    const auto within = [](qreal way, qreal most) {
        return std::clamp(way, -std::max(most, 0.0), std::max(most, 0.0));
    };
    m_offset = {within(m_offset.x() + x, room.width()), within(m_offset.y() + y, room.height())};
    Q_EMIT moved();
}

void PhotoCropper::setPhoto() {
    if (!is_shown() || busy())
        return;
    const QRectF place = this->place();
    const qreal scale = place.width() / m_picture.width();
    const int side = std::max(1, static_cast<int>(frame / scale));
    const QRect square(static_cast<int>(-place.x() / scale), static_cast<int>(-place.y() / scale), side,
                       side);
    auto photo = photo_of(m_picture, square & m_picture.rect());
    m_is_too_large = photo.empty();
    Q_EMIT changed();
    if (!m_is_too_large)
        run(set(m_group, std::move(photo)), "Couldn't use that photo.");
}

void PhotoCropper::removePhoto(const QString& group) {
    when_done(set(group, std::nullopt), this, [this](const Result<>& removed) {
        if (!removed)
            Q_EMIT refused("Couldn't use that photo.");
    });
}

Operation<> PhotoCropper::set(const QString& group, std::optional<Bytes> photo) {
    return group.isEmpty()
               ? operations::set_photo(m_app->messenger(), std::move(photo))
               : operations::set_group_photo(m_app->messenger(), group.toStdString(), std::move(photo));
}

} // namespace velmo
