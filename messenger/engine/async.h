#pragma once
#include "core/at_end.h"

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/experimental/concurrent_channel.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <type_traits>
#include <utility>

/// What the messenger's coroutines need in addition to Boost.Asio.
///
/// A coroutine must own what it works on: it takes values or the shared state, never references or views into
/// its caller. A store transaction must begin and end without suspending in between.
namespace velmo {

namespace asio = boost::asio;
using asio::awaitable;
using asio::use_awaitable;

/// Runs a job on other threads, such as MessengerState::workers, and resumes with its result. A job that has
/// started is never interrupted.
template <class Job> awaitable<std::invoke_result_t<Job&>> on(asio::any_io_executor threads, Job job) {
    // This coroutine owns the job; a lambda's captures would be gone by the time it runs.
    static constexpr auto run = [](Job owned) -> awaitable<std::invoke_result_t<Job&>> { co_return owned(); };
    co_return co_await asio::co_spawn(threads, run(std::move(job)),
                                      asio::bind_cancellation_slot(asio::cancellation_slot(), use_awaitable));
}

/// For background work whose failure can't be reported to anybody.
void log_failure(std::exception_ptr failure);

/// A lock that suspends a coroutine instead of blocking a thread. Waiting coroutines get it in the order they
/// asked. With several places, that many can hold it at the same time.
class AsyncLock {
public:
    explicit AsyncLock(const asio::any_io_executor& executor, std::size_t places = 1)
        : m_holders(executor, places) {}

    /// The lock is held for as long as the result exists.
    awaitable<AtEnd> lock() {
        co_await m_holders.async_send(boost::system::error_code(), use_awaitable);
        co_return AtEnd([this] { m_holders.try_receive([](auto...) {}); });
    }

private:
    /// Full while the lock isn't available.
    asio::experimental::concurrent_channel<void(boost::system::error_code)> m_holders;
};

/// Wakes up one coroutine. If nobody is waiting, the ring is kept for the next wait; several rings count as
/// one.
class Bell {
public:
    explicit Bell(const asio::any_io_executor& executor) : m_rung(executor, 1) {}

    void ring() { m_rung.try_send(boost::system::error_code()); }
    /// Waits for a ring until the given time; returns false if there was none.
    awaitable<bool> wait_until(std::chrono::steady_clock::time_point time);

private:
    asio::experimental::concurrent_channel<void(boost::system::error_code)> m_rung;
};

/// Counts pending work that must be waited for at the end.
class Unfinished {
public:
    /// Adds a piece of work, which is pending until the returned object is destroyed.
    std::shared_ptr<void> begin();
    /// Waits until nothing is pending, or until the given time.
    void wait_until(std::chrono::steady_clock::time_point latest);
    /// Whether somebody is or has been waiting, so that optional work should be skipped.
    bool is_urgent() const { return m_urgent; }

private:
    struct Count {
        std::mutex lock;
        std::condition_variable changed;
        int things = 0;
    };
    std::atomic<bool> m_urgent = false;
    std::shared_ptr<Count> m_count = std::make_shared<Count>(); ///< pending work may outlive this object
};

/// Coroutines that run until they finish or are all stopped together.
class TaskGroup {
public:
    explicit TaskGroup(asio::any_io_executor executor) : m_executor(std::move(executor)) {}

    /// Failures are logged.
    void spawn(awaitable<void> work);
    /// Stops each coroutine at its next suspension point, without waiting for that. The group can be reused
    /// immediately.
    void stop();

private:
    struct Task {
        asio::strand<asio::any_io_executor> strand;
        asio::cancellation_signal signal{};
        std::atomic<bool> ended = false;
    };

    const asio::any_io_executor m_executor;
    std::mutex m_lock;
    std::set<std::shared_ptr<Task>> m_tasks;
};

/// A loop that runs between start() and stop(), and never twice at the same time: after a quick stop and
/// start, the new run waits for the old one to end. If a run fails, the error is logged and the loop restarts
/// after a pause.
class BackgroundTask {
public:
    BackgroundTask(const asio::any_io_executor& executor, std::string name);

    void start(std::function<awaitable<void>()> run);
    /// Stops the loop at its next suspension point, without waiting for that.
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
