#pragma once
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>

#include <chrono>
#include <optional>

/// Small pieces of which coroutines are made.
namespace velmo::net {

namespace asio = boost::asio;
using Clock = std::chrono::steady_clock;

/// Awaits an operation and gives its error code among its results instead of throwing.
inline constexpr auto no_throw = asio::as_tuple(asio::use_awaitable);

inline asio::awaitable<void> sleep_until(Clock::time_point time) {
    asio::steady_timer timer(co_await asio::this_coro::executor, time);
    co_await timer.async_wait(no_throw);
}

inline asio::awaitable<void> sleep_for(Clock::duration duration) {
    co_await sleep_until(Clock::now() + duration);
}

/// What the work gives, or none when it takes longer than that: it is cancelled then. On several threads, a
/// coroutine that races two things, as this does, must have a strand of its own: both may end at once.
template <class T> asio::awaitable<std::optional<T>> within(Clock::duration limit, asio::awaitable<T> work) {
    using namespace asio::experimental::awaitable_operators;
    auto first = co_await (std::move(work) || sleep_for(limit));
    if (first.index() != 0)
        co_return std::nullopt;
    co_return std::get<0>(std::move(first));
}

} // namespace velmo::net
