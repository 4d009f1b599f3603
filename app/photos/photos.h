#pragma once
#include "app/model/app_model.h"
#include "app/ui/avatar.h"

#include <QCache>

namespace velmo {

/// The photos of people and groups, for the avatars in view. They are decoded on another thread and kept
/// small.
class Photos : public PhotoSource {
    Q_OBJECT

public:
    explicit Photos(AppModel& app);

    QImage photo_of(const QString& identity) override;

private:
    void take(const QString& identity, const std::string& photo, const QImage& picture);
    void forget(const QString& identity);

    AppModel* m_app;
    QCache<QString, QImage> m_kept; ///< null for those without one
    std::map<QString, std::string> m_awaited;
};

} // namespace velmo
