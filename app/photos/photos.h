#pragma once
#include "app/model/app_model.h"
#include "app/ui/avatar.h"

#include <QCache>
#include <QThreadPool>

namespace velmo {

/// The photos of people and groups, for the avatars in view. They are read on another thread, one after the
/// other so that a start has the processor for itself, and kept small.
class Photos : public PhotoSource {
    Q_OBJECT

public:
    explicit Photos(AppModel& app);
    ~Photos() override;

    QImage photo_of(const QString& identity) override;

private:
    void take(const QString& identity, int wish, const QImage& picture);
    void forget(const QString& identity);

    AppModel* m_app;
    QCache<QString, QImage> m_kept;   ///< null for those without one
    std::map<QString, int> m_awaited; ///< the last wish for it: others may be for an older photo
    int m_wishes = 0;
    QThreadPool m_reader; ///< of one thread
};

} // namespace velmo
