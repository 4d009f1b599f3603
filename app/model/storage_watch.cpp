#include "app/model/storage_watch.h"

#include "app/model/window_thread.h"
#include "core/log.h"
#include "platform/free_space.h"

#include <QThreadPool>

namespace velmo {
namespace {

constexpr std::uint64_t too_little = 32 << 20;

} // namespace

StorageWatch::StorageWatch(std::filesystem::path folder) : m_folder(std::move(folder)) {
    m_pause.setSingleShot(true);
    m_pause.setInterval(std::chrono::seconds(10));
    connect(&m_pause, &QTimer::timeout, this, &StorageWatch::look);
    look();
}

/// A drive in the network may keep whoever asks it waiting.
void StorageWatch::look() {
    QThreadPool::globalInstance()->start([watch = QPointer(this), folder = m_folder] {
        on_window_thread([watch, left = free_space_at(folder)] {
            if (!watch)
                return;
            watch->m_pause.start();
            const bool full = left && *left < too_little;
            if (std::exchange(watch->m_full, full) == full)
                return;
            if (full)
                log::warn("velmo::model", "the drive is full ({} bytes left)", *left);
            Q_EMIT watch->changed();
        });
    });
}

} // namespace velmo
