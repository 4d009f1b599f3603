#include "app/content/transfer.h"

#include <utility>

namespace velmo {

void Transfer::set_file(const QString& file) {
    if (std::exchange(m_file, file) == file)
        return;
    m_fraction = 0;
    Q_EMIT changed();
}

void Transfer::follow(AppModel& app) {
    app.follow(this, [this](const events::FileProgress& progress) {
        if (progress.file == m_file.toStdString())
            set_fraction(progress.fraction);
    });
}

void Transfer::set_fraction(double fraction) {
    if (std::exchange(m_fraction, fraction) != fraction)
        Q_EMIT changed();
}

} // namespace velmo
