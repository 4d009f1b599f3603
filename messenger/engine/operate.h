#pragma once
#include "core/log.h"
#include "messenger/engine/state.h"

#include <boost/asio/post.hpp>

#include <type_traits>

/// How an operation of the messenger runs. Its body is a plain function that takes the state and gives a
/// Result. It owns copies of its arguments, and its events are out before it returns:
///
///     Operation<> Messenger::mark_read(std::string conversation) {
///         return in_turn(*m_state, [=](MessengerState& state) { return reading::mark_read(state,
///         conversation); });
///     }
///
/// A body that throws gives Stopped, and the next operation runs as usual.
namespace velmo {

template <class Body>
using OperationOf = Operation<typename std::invoke_result_t<Body&, MessengerState&>::value_type>;

template <class Executor, class Body>
OperationOf<Body> operate(MessengerState& state, const Executor& executor, Body body) {
    typename OperationOf<Body>::Promise promise;
    auto operation = promise.operation();
    asio::post(executor, [state = state.shared_from_this(), body = std::move(body),
                          promise = std::move(promise)]() mutable {
        try {
            promise.finish(body(*state));
        } catch (const std::exception& error) {
            log::error("velmo_messenger", "an operation failed: {}", error.what());
        }
    });
    return operation;
}

/// One after the other, in the order of the calls: for everything that queues envelopes or decides by what
/// others of its kind have stored. What they store, send and tell never interleaves. One operation must not
/// call another and wait; it calls the function behind it.
template <class Body> OperationOf<Body> in_turn(MessengerState& state, Body body) {
    return operate(state, state.turns(), std::move(body));
}

/// Beside all others.
template <class Body> OperationOf<Body> at_once(MessengerState& state, Body body) {
    return operate(state, state.executor, std::move(body));
}

} // namespace velmo
