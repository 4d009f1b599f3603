#pragma once
#include "net/tasks.h"

#include <deque>
#include <mutex>

namespace velmo::net {

/// Passes values from any thread, in order and without blocking, to one coroutine at a time.
template <class T> class Queue {
public:
    explicit Queue(const asio::any_io_executor& executor) : m_bell(executor) {}

    /// `size` is the value's approximate size in memory, if the caller wants to keep track of it.
    void push(T value, std::size_t size = 0) {
        std::lock_guard lock(m_mutex);
        if (m_closed)
            return;
        m_items.push_back({std::move(value), size});
        m_size += size;
        m_bell.cancel();
    }

    /// Interrupts a wait for the next value.
    void end_wait() {
        std::lock_guard lock(m_mutex);
        m_bell.cancel();
    }

    /// Drops the remaining values and ends all waiting for good.
    void close() {
        std::deque<Item> dropped;
        std::lock_guard lock(m_mutex);
        m_closed = true;
        m_items.swap(dropped);
        m_size = 0;
        m_bell.cancel();
    }

    bool empty() const {
        std::lock_guard lock(m_mutex);
        return m_items.empty();
    }

    /// The total size of the queued values.
    std::size_t size() const {
        std::lock_guard lock(m_mutex);
        return m_size;
    }

    /// The next value; nothing if the queue is closed.
    asio::awaitable<std::optional<T>> pop() { return pop_until(Clock::time_point::max()); }

    /// The next value; nothing if the queue is closed, if none arrives in time, or after end_wait().
    asio::awaitable<std::optional<T>> pop_until(Clock::time_point limit) {
        if (auto value = pop_now())
            co_return value;
        // The lock is held while the wait begins, so that no value can slip in unnoticed before it.
        auto wait = [this, limit](auto handler) {
            std::lock_guard lock(m_mutex);
            m_bell.expires_at(m_items.empty() && !m_closed ? limit : Clock::time_point::min());
            m_bell.async_wait(std::move(handler));
        };
        co_await asio::async_initiate<decltype(no_throw), void(boost::system::error_code)>(wait, no_throw);
        co_return pop_now();
    }

private:
    struct Item {
        T value;
        std::size_t size;
    };

    std::optional<T> pop_now() {
        std::lock_guard lock(m_mutex);
        if (m_items.empty())
            return std::nullopt;
        auto item = std::move(m_items.front());
        m_items.pop_front();
        m_size -= item.size;
        return std::move(item.value);
    }

    mutable std::mutex m_mutex;
    std::deque<Item> m_items;
    std::size_t m_size = 0;
    bool m_closed = false;
    asio::steady_timer m_bell; ///< cancelled to wake up the waiting coroutine
};

} // namespace velmo::net
