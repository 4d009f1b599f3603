#pragma once
#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/experimental/concurrent_channel.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <type_traits>
#include <utility>

/// The few things that the messenger's coroutines need beyond Boost.Asio.
///
/// A coroutine owns what it works on: it takes values, or the shared state, never references or views into
/// its caller. A transaction of the store begins and ends between two suspensions.
namespace velmo {

namespace asio = boost::asio;
using asio::awaitable;
using asio::use_awaitable;

/// Runs a job on other threads, such as MessengerState::workers, and comes back with what it gives.
template <class Job> awaitable<std::invoke_result_t<Job&>> on(asio::any_io_executor threads, Job job) {
    // A coroutine that owns the job: a lambda's captures would be gone by the time it runs.
    static constexpr auto run = [](Job owned) -> awaitable<std::invoke_result_t<Job&>> { co_return owned(); };
    co_return co_await asio::co_spawn(threads, run(std::move(job)), use_awaitable);
}

/// A lock that suspends instead of blocking a thread. Those who wait get it in the order in which they asked.
class AsyncLock {
public:
    explicit AsyncLock(const asio::any_io_executor& executor) : m_holder(executor, 1) {}

    /// Holds the lock until it goes.
    class [[nodiscard]] Guard {
    public:
        explicit Guard(AsyncLock& lock) : m_lock(&lock) {}
        Guard(Guard&& other) noexcept : m_lock(std::exchange(other.m_lock, nullptr)) {}
        Guard& operator=(Guard&&) = delete;
        ~Guard() {
            if (m_lock)
                m_lock->m_holder.try_receive([](auto...) {});
        }

    private:
        AsyncLock* m_lock;
    };

    awaitable<Guard> lock() {
        co_await m_holder.async_send(boost::system::error_code(), use_awaitable);
        co_return Guard(*this);
    }

private:
    /// Full while somebody holds the lock.
    asio::experimental::concurrent_channel<void(boost::system::error_code)> m_holder;
};

/// Wakes one coroutine. A ring that nobody waits for is kept for the next wait; several count as one.
class Bell {
public:
    explicit Bell(const asio::any_io_executor& executor) : m_rung(executor, 1) {}

    void ring() { m_rung.try_send(boost::system::error_code()); }
    /// Waits for a ring until that time; false when there was none.
    awaitable<bool> wait_until(std::chrono::steady_clock::time_point time);

private:
    asio::experimental::concurrent_channel<void(boost::system::error_code)> m_rung;
};

/// A loop that runs from start to stop, and never twice at once: after a quick stop and start the new run
/// waits until the old one has ended. A run that fails is logged, and begins again after a pause.
class BackgroundTask {
public:
    BackgroundTask(const asio::any_io_executor& executor, std::string name);

    void start(std::function<awaitable<void>()> run);
    /// Ends the run where it is suspended next. Doesn't wait for it.
    void stop();

private:
    static awaitable<void> keep_running(std::shared_ptr<AsyncLock> turn, std::string name,
                                        std::function<awaitable<void>()> run);

    asio::strand<asio::any_io_executor> m_strand;
    std::string m_name;
    std::shared_ptr<AsyncLock> m_turn;
    std::shared_ptr<asio::cancellation_signal> m_stop;
};

} // namespace velmo
