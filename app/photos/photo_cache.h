#pragma once
#include "app/model/app_model.h"
#include "app/ui/avatar.h"

#include <QCache>
#include <QThreadPool>

namespace velmo {

/// The photos of people and groups for visible avatars. They are read one at a time on another thread, so
/// that they don't slow down the start, and kept at a small size.
class PhotoCache : public PhotoSource {
    Q_OBJECT

public:
    explicit PhotoCache(AppModel& app);
    ~PhotoCache() override;

    QImage photo_of(const QString& identity) override;

private:
    void keep(const QString& identity, int wish, const QImage& picture);
    void forget(const QString& identity);

    AppModel* m_app;
    QCache<QString, QImage> m_kept;   ///< null for people without a photo
    std::map<QString, int> m_awaited; ///< the latest request for each; earlier ones may be for an older photo
    int m_wishes = 0;
    QThreadPool m_reader; ///< with a single thread
};

} // namespace velmo
