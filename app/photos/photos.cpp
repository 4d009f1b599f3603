#include "app/photos/photos.h"

#include "app/model/window_thread.h"
#include "messenger/photos.h"
#include "platform/desktop/pictures.h"

namespace velmo {
namespace {

/// The largest avatar, on a screen with twice the pixels.
constexpr QSize largest(144, 144);
constexpr int most_kept = 100;

} // namespace

Photos::Photos(AppModel& app) : m_app(&app), m_kept(most_kept) {
    app.follow(this, [this](const events::PhotoChanged& event) { forget(QString::fromStdString(event.id)); });
    connect(&app, &AppModel::refreshed, this, [this] {
        m_kept.clear();
        m_awaited.clear();
        Q_EMIT photoChanged({});
    });
}

QImage Photos::photo_of(const QString& identity) {
    if (const auto* kept = m_kept.object(identity))
        return *kept;
    if (identity.isEmpty() || m_awaited.contains(identity))
        return {};
    auto photo = views::photo(m_app->messenger(), identity.toStdString());
    if (!photo) {
        m_kept.insert(identity, new QImage());
        return {};
    }
    m_awaited[identity] = photo->id;
    off_window_thread([self = QPointer(this), identity, photo = std::move(*photo)] {
        on_window_thread([self, identity, id = photo.id, picture = pictures::read(photo.data, largest)] {
            if (self)
                self->take(identity, id, picture);
        });
    });
    return {};
}

void Photos::take(const QString& identity, const std::string& photo, const QImage& picture) {
    const auto awaited = m_awaited.find(identity);
    if (awaited == m_awaited.end() || awaited->second != photo)
        return;
    m_awaited.erase(awaited);
    m_kept.insert(identity, new QImage(picture));
    Q_EMIT photoChanged(identity);
}

void Photos::forget(const QString& identity) {
    m_kept.remove(identity);
    m_awaited.erase(identity);
    Q_EMIT photoChanged(identity);
}

} // namespace velmo
