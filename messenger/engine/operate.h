#pragma once
#include "core/log.h"
#include "messenger/engine/state.h"
#include "messenger/operation.h"

#include <boost/asio/post.hpp>

#include <type_traits>

/// How the messenger's operations run. The body of an operation is a plain function that takes the state and
/// the operation's arguments and returns a Result. It receives copies of its arguments, and its events have
/// been sent before it returns:
///
///     Operation<> operations::mark_read(Messenger& messenger, std::string conversation) {
///         return in_turn(messenger.state(), velmo::mark_read, std::move(conversation));
///     }
///
/// Such a body must finish within milliseconds. If it has to wait for the server, a peer or a file, make it a
/// coroutine: see in_own_time(). If a body throws, the operation fails with Stopped, and later ones run as
/// usual.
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

/// Runs operations one after the other, in the order they were called. Use it for everything that queues
/// envelopes or depends on what similar operations have stored: what they store, send and report is never
/// interleaved. An operation must not call another one and wait for it; it should call the function behind
/// it.
template <class Body, class... Arguments>
auto in_turn(MessengerState& state, Body body, Arguments... arguments) {
    return operate(state, state.turns(), std::move(body), std::move(arguments)...);
}

/// Runs an operation in parallel with all others.
template <class Body, class... Arguments>
auto at_once(MessengerState& state, Body body, Arguments... arguments) {
    return operate(state, state.executor, std::move(body), std::move(arguments)...);
}

/// Runs an operation in parallel with all others, for as long as it takes. The body is a coroutine that owns
/// its arguments, including the state, and leaves blocking work to the workers:
///
///     awaitable<Result<>> fetch(std::shared_ptr<MessengerState> state, std::string file);
///
/// On a strand, several of them start in the order they were called.
template <class Executor, class Body, class... Arguments>
auto in_own_time_on(MessengerState& state, const Executor& executor, Body body, Arguments... arguments) {
    using Given = std::invoke_result_t<Body&, std::shared_ptr<MessengerState>, Arguments...>::value_type;
    typename Operation<typename Given::value_type>::Promise promise;
    auto operation = promise.operation();
    static constexpr auto run = [](awaitable<Given> work, decltype(promise) promise) -> awaitable<void> {
        promise.finish(co_await std::move(work));
    };
    asio::co_spawn(executor, run(body(state.shared_from_this(), std::move(arguments)...), std::move(promise)),
                   log_failure);
    return operation;
}
template <class Body, class... Arguments>
auto in_own_time(MessengerState& state, Body body, Arguments... arguments) {
    return in_own_time_on(state, asio::make_strand(state.executor), std::move(body), std::move(arguments)...);
}

/// Like in_own_time(), for things that the user entrusts to the messenger: they are stored before the account
/// closes, unless that takes too long.
template <class Body, class... Arguments>
auto before_the_end(MessengerState& state, Body body, Arguments... arguments) {
    using Work = std::invoke_result_t<Body&, std::shared_ptr<MessengerState>, Arguments...>;
    static constexpr auto run = [](std::shared_ptr<MessengerState> state, std::shared_ptr<void> unfinished,
                                   Body body, Arguments... arguments) -> Work {
        auto result = co_await body(std::move(state), std::move(arguments)...);
        unfinished.reset();
        co_return result;
    };
    return in_own_time(state, run, state.unfinished.begin(), std::move(body), std::move(arguments)...);
}

} // namespace velmo
