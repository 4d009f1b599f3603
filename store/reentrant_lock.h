#pragma once
#include <atomic>
#include <mutex>
#include <thread>

namespace velmo {

/// A lock that its thread may take repeatedly, and that can tell whether the current thread holds it.
class ReentrantLock {
public:
    void lock() {
        m_mutex.lock();
        if (m_depth++ == 0)
            m_owner = std::this_thread::get_id();
    }
    void unlock() {
        if (--m_depth == 0)
            m_owner = std::thread::id();
        m_mutex.unlock();
    }
    bool is_mine() const { return m_owner == std::this_thread::get_id(); }

private:
    std::recursive_mutex m_mutex;
    std::atomic<std::thread::id> m_owner;
    int m_depth = 0; ///< only accessed by the owner
};

} // namespace velmo
