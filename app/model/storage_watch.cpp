#include "app/model/storage_watch.h"

#include "app/model/window_thread.h"
#include "core/log.h"
#include "platform/free_space.h"

#include <condition_variable>
#include <mutex>
#include <thread>

namespace velmo {
namespace {

using namespace std::chrono_literals;

constexpr std::uint64_t too_little = 32 << 20;

bool is_full(const std::filesystem::path& folder) {
    const auto left = free_space_at(folder);
    return left && *left < too_little;
}

/// False when the end came first.
bool pause(std::stop_token end, std::chrono::seconds time) {
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, end, time, [] { return false; });
    return !end.stop_requested();
}

} // namespace

/// The window sleeps while nothing changes. Nobody waits for the thread: a drive in the network may keep it.
StorageWatch::StorageWatch(const std::filesystem::path& folder) {
    std::thread([watch = QPointer(this), folder, end = m_end.get_token()] {
        bool was_full = false;
        do {
            const bool full = is_full(folder);
            if (std::exchange(was_full, full) != full)
                on_window_thread([watch, full] {
                    if (watch)
                        watch->set_full(full);
                });
        } while (pause(end, 10s));
    }).detach();
}

void StorageWatch::set_full(bool full) {
    m_full = full;
    if (full)
        log::warn("velmo::model", "the drive of the account is full");
    Q_EMIT changed();
}

} // namespace velmo
