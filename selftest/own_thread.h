#pragma once
#include <fmt/format.h>

#include <chrono>
#include <expected>
#include <future>
#include <string>
#include <system_error>
#include <thread>

namespace velmo::selftest {

using namespace std::chrono_literals;

/// Runs the work on its own thread and returns its std::expected, or the reason why there is none. Devices
/// and the services behind them may hang; after the time limit the thread is abandoned, so the work must own
/// everything it uses.
template <class Work, class Result = std::invoke_result_t<Work>>
Result on_own_thread(std::chrono::seconds patience, Work work, const char* when_it_throws = "it broke") {
    std::packaged_task<Result()> task(std::move(work));
    auto result = task.get_future();
    try {
        std::thread(std::move(task)).detach();
    } catch (const std::system_error& error) {
        return std::unexpected(fmt::format("no thread: {}", error.code().message()));
    }
    if (result.wait_for(patience) != std::future_status::ready)
        return std::unexpected(fmt::format("no answer in {} s", patience.count()));
    try {
        return result.get();
    } catch (const std::exception&) {
        return std::unexpected(when_it_throws);
    }
}

} // namespace velmo::selftest
