#include "app/model/storage_watch.h"

#include "app/model/window_thread.h"
#include "core/log.h"
#include "platform/free_space.h"

#include <algorithm>
#include <condition_variable>
#include <limits>
#include <mutex>
#include <thread>

namespace velmo {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t too_little = 32 << 20;

/// Returns false if stopped before the time is up.
bool pause(const std::stop_token& end, std::chrono::seconds time) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, end, time, [] { return false; });
    return !end.stop_requested();
}

} // namespace

/// The thread is detached, since a network drive may block it.
StorageWatch::StorageWatch(const std::filesystem::path& account) {
    m_watched->account = account;
    std::thread([watch = QPointer(this), watched = m_watched, end = m_end.get_token()] {
        do {
            if (const bool full = is_full(*watched); full != watched->full)
                on_window_thread([watch, full] {
                    if (watch)
                        watch->set_full(full);
                });
        } while (pause(end, 10s));
    }).detach();
}

void StorageWatch::set_downloads(const std::filesystem::path& folder) {
    const std::scoped_lock lock(m_watched->mutex);
    m_watched->downloads = folder;
}

bool StorageWatch::is_full(Watched& watched) {
    std::unique_lock lock(watched.mutex);
    const auto folders = {watched.account, watched.downloads};
    lock.unlock();
    // If a drive doesn't report its free space, assume that it has enough.
    auto left = std::numeric_limits<std::uint64_t>::max();
    for (const std::filesystem::path& folder : folders) {
        if (!folder.empty())
            left = std::min(left, free_space_at(folder).value_or(left));
    }
    const bool full = left < too_little;
    if (full && !watched.full)
        log::warn("velmo::model", "the drive is full ({} bytes left)", left);
    return full;
}

void StorageWatch::set_full(bool full) {
    if (m_watched->full.exchange(full) != full)
        Q_EMIT changed();
}

} // namespace velmo
