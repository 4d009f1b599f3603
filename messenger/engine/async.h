#pragma once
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

/// The few things that the messenger's coroutines need beyond Boost.Asio.
///
/// A coroutine owns what it works on: it takes values, or the shared state, never references or views into
/// its caller. A transaction of the store begins and ends between two suspensions.
namespace velmo {

namespace asio = boost::asio;
using asio::awaitable;
using asio::use_awaitable;

/// Runs a job on other threads, such as MessengerState::workers, and comes back with what it gives. A job
/// that has begun is never interrupted.
template <class Job> awaitable<std::invoke_result_t<Job&>> on(asio::any_io_executor threads, Job job) {
    // A coroutine that owns the job: a lambda's captures would be gone by the time it runs.
    static constexpr auto run = [](Job owned) -> awaitable<std::invoke_result_t<Job&>> { co_return owned(); };
    co_return co_await asio::co_spawn(threads, run(std::move(job)),
                                      asio::bind_cancellation_slot(asio::cancellation_slot(), use_awaitable));
}

/// For what runs in the background and has nobody to tell.
void log_failure(std::exception_ptr failure);

/// A lock that suspends instead of blocking a thread. Those who wait get it in the order in which they asked.
/// Several may hold it at once if it has as many places.
class AsyncLock {
public:
    explicit AsyncLock(const asio::any_io_executor& executor, std::size_t places = 1)
        : m_holders(executor, places) {}

    /// Holds the lock until it goes.
    class [[nodiscard]] Guard {
    public:
        explicit Guard(AsyncLock& lock) : m_lock(&lock) {}
        Guard(Guard&& other) noexcept : m_lock(std::exchange(other.m_lock, nullptr)) {}
        Guard& operator=(Guard&&) = delete;
        ~Guard() {
            if (m_lock)
                m_lock->m_holders.try_receive([](auto...) {});
        }

    private:
        AsyncLock* m_lock;
    };

    awaitable<Guard> lock() {
        co_await m_holders.async_send(boost::system::error_code(), use_awaitable);
        co_return Guard(*this);
    }

private:
    /// Full while nobody else can have the lock.
    asio::experimental::concurrent_channel<void(boost::system::error_code)> m_holders;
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

/// Things that somebody may have to wait for at the end.
class Unfinished {
public:
    /// One more, until what is given goes.
    std::shared_ptr<void> begin();
    /// Until there are none, or it takes too long.
    void wait_until(std::chrono::steady_clock::time_point latest);
    /// Whether somebody waits, or has waited: what isn't needed should be left out.
    bool is_urgent() const { return m_urgent; }

private:
    struct Count {
        std::mutex lock;
        std::condition_variable changed;
        int things = 0;
    };
    std::atomic<bool> m_urgent = false;
    std::shared_ptr<Count> m_count = std::make_shared<Count>(); ///< what has begun may outlive this
};

/// Coroutines that run until they end or all are ended together.
class TaskGroup {
public:
    explicit TaskGroup(asio::any_io_executor executor) : m_executor(std::move(executor)) {}

    /// A failure is logged.
    void spawn(awaitable<void> work);
    /// Ends every one where it is suspended next. Doesn't wait for them; the group may be used again at once.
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
