#include "app/content/transfer_progress.h"

#include <utility>

namespace velmo {

void TransferProgress::set_file(const QString& file) {
    if (std::exchange(m_file, file) == file)
        return;
    m_fraction = 0;
    Q_EMIT changed();
}

void TransferProgress::follow(AppModel& app) {
    app.follow(this, [this](const events::FileProgress& progress) {
        if (progress.file == m_file.toStdString())
            set_fraction(progress.fraction);
    });
}

void TransferProgress::set_fraction(double fraction) {
    if (std::exchange(m_fraction, fraction) != fraction)
        Q_EMIT changed();
}

} // namespace velmo
