#pragma once
#include "core/log.h"
#include "messenger/engine/state.h"

#include <type_traits>

namespace velmo::views {

/// Reads for the window in one transaction. An error goes into the log too: nobody could explain an empty
/// window otherwise. The body takes the state and the connection, and gives a Result.
template <class Body>
std::invoke_result_t<Body&, MessengerState&, sqlite::Connection&> read(MessengerState& state,
                                                                       std::string_view what, Body body) {
    auto result = state.store->read([&](sqlite::Connection& db) { return body(state, db); });
    if (!result)
        log::warn("velmo_messenger", "can't read {}: {}", what, result.error().message());
    return result;
}

template <class Body> auto read(const Messenger& messenger, std::string_view what, Body body) {
    return read(messenger.state(), what, std::move(body));
}

} // namespace velmo::views
