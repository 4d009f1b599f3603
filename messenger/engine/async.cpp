#include "messenger/engine/async.h"

#include "core/log.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/deferred.hpp>
#include <boost/asio/experimental/parallel_group.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/this_coro.hpp>

#include <optional>

namespace velmo {

void log_failure(std::exception_ptr failure) {
    try {
        if (failure)
            std::rethrow_exception(std::move(failure));
    } catch (const std::exception& error) {
        log::error("velmo_messenger", "a background job failed: {}", error.what());
    }
}

awaitable<bool> Bell::wait_until(std::chrono::steady_clock::time_point time) {
    asio::steady_timer timer(co_await asio::this_coro::executor, time);
    auto [order, not_rung, timer_error] =
        co_await asio::experimental::make_parallel_group(m_rung.async_receive(asio::deferred),
                                                         timer.async_wait(asio::deferred))
            .async_wait(asio::experimental::wait_for_one(), use_awaitable);
    // Both can happen at the same moment; a ring that was received always counts.
    co_return !not_rung;
}

std::shared_ptr<void> Unfinished::begin() {
    std::lock_guard lock(m_count->lock);
    ++m_count->things;
    return {nullptr, [count = m_count](std::nullptr_t) {
                std::lock_guard lock(count->lock);
                --count->things;
                count->changed.notify_all();
            }};
}

void Unfinished::wait_until(std::chrono::steady_clock::time_point latest) {
    m_urgent = true;
    std::unique_lock lock(m_count->lock);
    m_count->changed.wait_until(lock, latest, [this] { return m_count->things == 0; });
}

void TaskGroup::spawn(awaitable<void> work) {
    const auto task = std::make_shared<Task>(asio::make_strand(m_executor));
    {
        std::lock_guard lock(m_lock);
        m_tasks.insert(task);
    }
    const auto forget = [this, task] {
        std::lock_guard lock(m_lock);
        m_tasks.erase(task);
    };
    // Runs on the strand, where stop() finds the coroutine either suspended or not yet started. Cancelling a
    // coroutine before its first step would crash the program.
    asio::post(task->strand, [task, forget, work = std::move(work)]() mutable {
        if (task->ended)
            return forget();
        asio::co_spawn(task->strand, std::move(work),
                       asio::bind_cancellation_slot(task->signal.slot(),
                                                    [task, forget](const std::exception_ptr& failure) {
                                                        forget();
                                                        if (!task->ended)
                                                            log_failure(failure);
                                                    }));
    });
}

void TaskGroup::stop() {
    std::lock_guard lock(m_lock);
    for (const auto& task : m_tasks) {
        task->ended = true;
        asio::post(task->strand, [task] { task->signal.emit(asio::cancellation_type::terminal); });
    }
}

BackgroundTask::BackgroundTask(const asio::any_io_executor& executor, std::string name)
    : m_strand(asio::make_strand(executor)), m_name(std::move(name)),
      m_turn(std::make_shared<AsyncLock>(executor)) {}

void BackgroundTask::start(std::function<awaitable<void>()> run) {
    m_stop = std::make_shared<asio::cancellation_signal>();
    asio::co_spawn(
        m_strand, keep_running(m_turn, m_name, std::move(run)),
        asio::bind_cancellation_slot(m_stop->slot(), [stop = m_stop](const std::exception_ptr&) {}));
}

void BackgroundTask::stop() {
    if (auto stop = std::exchange(m_stop, nullptr))
        asio::post(m_strand, [stop] { stop->emit(asio::cancellation_type::terminal); });
}

awaitable<void> BackgroundTask::keep_running(std::shared_ptr<AsyncLock> turn, std::string name,
                                             std::function<awaitable<void>()> run) {
    auto guard = co_await turn->lock();
    for (;;) {
        std::string failure;
        try {
            co_await run();
            co_return;
        } catch (const std::exception& error) {
            failure = error.what();
        }
        if ((co_await asio::this_coro::cancellation_state).cancelled() != asio::cancellation_type::none)
            co_return;
        log::error("velmo_messenger", "{} failed: {}", name, failure);
        asio::steady_timer pause(co_await asio::this_coro::executor, std::chrono::seconds(1));
        co_await pause.async_wait(use_awaitable);
    }
}

} // namespace velmo
