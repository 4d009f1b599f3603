#pragma once
#include "core/log.h"
#include "messenger/engine/state.h"

#include <boost/asio/post.hpp>

#include <type_traits>

/// How an operation of the messenger runs. Its body is a plain function that takes the state and the
/// operation's arguments, and gives a Result. It gets copies of them, and its events are out before it
/// returns:
///
///     Operation<> Messenger::mark_read(std::string conversation) {
///         return in_turn(*m_state, reading::mark_read, std::move(conversation));
///     }
///
/// A body that throws gives Stopped, and the next operation runs as usual.
namespace velmo {

template <class Body, class... Arguments>
using OperationOf =
    Operation<typename std::invoke_result_t<Body&, MessengerState&, const Arguments&...>::value_type>;

template <class Executor, class Body, class... Arguments>
OperationOf<Body, Arguments...> operate(MessengerState& state, const Executor& executor, Body body,
                                        Arguments... arguments) {
    typename OperationOf<Body, Arguments...>::Promise promise;
    auto operation = promise.operation();
    asio::post(executor, [state = state.shared_from_this(), body = std::move(body),
                          promise = std::move(promise), ... arguments = std::move(arguments)]() mutable {
        try {
            promise.finish(body(*state, std::as_const(arguments)...));
        } catch (const std::exception& error) {
            log::error("velmo_messenger", "an operation failed: {}", error.what());
        }
    });
    return operation;
}

/// One after the other, in the order of the calls: for everything that queues envelopes or decides by what
/// others of its kind have stored. What they store, send and tell never interleaves. One operation must not
/// call another and wait; it calls the function behind it.
template <class Body, class... Arguments>
auto in_turn(MessengerState& state, Body body, Arguments... arguments) {
    return operate(state, state.turns(), std::move(body), std::move(arguments)...);
}

/// Beside all others.
template <class Body, class... Arguments>
auto at_once(MessengerState& state, Body body, Arguments... arguments) {
    return operate(state, state.executor, std::move(body), std::move(arguments)...);
}

} // namespace velmo
