#include "messenger/engine/async.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_future.hpp>
#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <thread>

namespace velmo {
namespace {

using namespace std::chrono_literals;

struct AsyncTest : testing::Test {
    asio::thread_pool pool{4};

    template <class T> T run(awaitable<T> work) {
        return asio::co_spawn(pool, std::move(work), asio::use_future).get();
    }
    static void wait_until(const auto& condition) {
        for (int i = 0; i < 500 && !condition(); ++i)
            std::this_thread::sleep_for(10ms);
        ASSERT_TRUE(condition());
    }
};

TEST_F(AsyncTest, ABellThatRangBeforeTheWaitWakesItOnce) {
    Bell bell(pool.get_executor());
    bell.ring();
    bell.ring();
    auto now = [] { return std::chrono::steady_clock::now(); };
    EXPECT_TRUE(run(bell.wait_until(now() + 10s)));
    EXPECT_FALSE(run(bell.wait_until(now() + 20ms)));

    auto waiting = asio::co_spawn(pool, bell.wait_until(now() + 10s), asio::use_future);
    EXPECT_EQ(waiting.wait_for(20ms), std::future_status::timeout);
    bell.ring();
    EXPECT_TRUE(waiting.get());
}

TEST_F(AsyncTest, ATaskNeverRunsTwiceAtOnce) {
    std::atomic<int> running = 0;
    std::atomic<int> runs = 0;
    std::atomic<bool> overlapped = false;
    struct Count {
        std::atomic<int>& count;
        ~Count() { --count; }
    };
    auto loop = [&]() -> awaitable<void> {
        overlapped = overlapped || ++running > 1;
        Count end{running};
        ++runs;
        for (;;) {
            std::this_thread::sleep_for(2ms);
            asio::steady_timer timer(co_await asio::this_coro::executor, 1ms);
            co_await timer.async_wait(use_awaitable);
        }
    };
    BackgroundTask task(pool.get_executor(), "test");
    for (int i = 0; i < 30; ++i) {
        task.start(loop);
        std::this_thread::sleep_for(std::chrono::milliseconds(i % 5));
        task.stop();
    }
    wait_until([&] { return running == 0; });
    EXPECT_FALSE(overlapped);
    EXPECT_GT(runs, 0);
}

TEST_F(AsyncTest, ATaskThatFailsBeginsAgain) {
    std::atomic<int> runs = 0;
    BackgroundTask task(pool.get_executor(), "test");
    task.start([&]() -> awaitable<void> {
        if (++runs == 1)
            throw std::runtime_error("a fault");
        co_return;
    });
    wait_until([&] { return runs == 2; });
}

/// When an account is closed, some tasks may have only just started.
TEST_F(AsyncTest, StopsTasksThatHaveJustStarted) {
    TaskGroup tasks(pool.get_executor());
    const auto work = []() -> awaitable<void> {
        asio::steady_timer timer(co_await asio::this_coro::executor, std::chrono::hours(1));
        co_await timer.async_wait(use_awaitable);
    };
    std::atomic<bool> over = false;
    std::jthread spawning([&] {
        for (int i = 0; i < 5000; ++i)
            tasks.spawn(work());
        over = true;
    });
    while (!over) {
        tasks.stop();
        std::this_thread::sleep_for(1ms);
    }
    spawning.join();
    tasks.stop();
    pool.join();
}

} // namespace
} // namespace velmo
