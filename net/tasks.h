#pragma once
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <chrono>
#include <optional>

/// Small building blocks for coroutines.
namespace velmo::net {

namespace asio = boost::asio;
using Clock = std::chrono::steady_clock;

/// Makes an awaited operation return its error code with its results instead of throwing.
inline constexpr auto no_throw = asio::as_tuple(asio::use_awaitable);

inline asio::awaitable<void> sleep_until(Clock::time_point time) {
    asio::steady_timer timer(co_await asio::this_coro::executor, time);
    co_await timer.async_wait(no_throw);
}

inline asio::awaitable<void> sleep_for(Clock::duration duration) {
    co_await sleep_until(Clock::now() + duration);
}

/// The result of the work, or nothing if it takes longer than the limit and is cancelled. On an executor with
/// several threads, the calling coroutine needs its own strand, since the work and the time limit may end
/// simultaneously.
template <class T> asio::awaitable<std::optional<T>> within(Clock::duration limit, asio::awaitable<T> work) {
    using namespace asio::experimental::awaitable_operators;
    auto first = co_await (std::move(work) || sleep_for(limit));
    if (first.index() != 0)
        co_return std::nullopt;
    co_return std::get<0>(std::move(first));
}

} // namespace velmo::net
