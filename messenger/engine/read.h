#pragma once
#include "core/log.h"
#include "messenger/engine/state.h"

namespace velmo::views {

/// Passes on what was read for the window, and logs any error: otherwise nobody could explain an empty
/// window.
template <class Value> Result<Value> logged(std::string_view what, Result<Value> result) {
    if (!result)
        log::warn("velmo_messenger", "can't read {}: {}", what, result.error().message());
    return result;
}

/// Reads in a single transaction. The body takes the state and the connection and returns a Result.
template <class Body> auto read(const Messenger& messenger, std::string_view what, Body body) {
    auto& state = messenger.state();
    return logged(what, state.store->read([&](sqlite::Connection& db) { return body(state, db); }));
}

} // namespace velmo::views
