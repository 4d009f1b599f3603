#include "app/photos/photo_cache.h"

#include "app/model/window_thread.h"
#include "messenger/photos.h"
#include "platform/desktop/pictures.h"

namespace velmo {
namespace {

/// The size of the largest avatar on a screen with twice the resolution.
constexpr QSize largest(144, 144);
constexpr int most_kept = 100;

} // namespace

PhotoCache::PhotoCache(AppModel& app) : m_app(&app), m_kept(most_kept) {
    m_reader.setMaxThreadCount(1);
    app.follow(this, [this](const events::PhotoChanged& event) { forget(QString::fromStdString(event.id)); });
    connect(&app, &AppModel::refreshed, this, [this] {
        m_kept.clear();
        m_awaited.clear();
        Q_EMIT photoChanged({});
    });
}

PhotoCache::~PhotoCache() { m_reader.clear(); }

QImage PhotoCache::photo_of(const QString& identity) {
    if (const auto* kept = m_kept.object(identity))
        return *kept;
    if (identity.isEmpty() || m_awaited.contains(identity))
        return {};
    m_awaited[identity] = ++m_wishes;
    m_reader.start(job_for(
        this,
        [&messenger = m_app->messenger(), identity] {
            const auto photo = views::photo(messenger, identity.toStdString());
            return photo ? pictures::read(photo->data, largest) : QImage();
        },
        [this, identity, wish = m_wishes](const QImage& picture) { keep(identity, wish, picture); }));
    return {};
}

void PhotoCache::keep(const QString& identity, int wish, const QImage& picture) {
    const auto awaited = m_awaited.find(identity);
    if (awaited == m_awaited.end() || awaited->second != wish)
        return;
    m_awaited.erase(awaited);
    m_kept.insert(identity, new QImage(picture));
    if (!picture.isNull())
        Q_EMIT photoChanged(identity);
}

void PhotoCache::forget(const QString& identity) {
    m_kept.remove(identity);
    m_awaited.erase(identity);
    Q_EMIT photoChanged(identity);
}

} // namespace velmo
