#pragma once
#include "messenger/calls/table.h"
#include "messenger/engine/async.h"

#include <memory>
#include <string>

/// Two people who call each other at the same moment. Each would hear that the other one is busy; they meet
/// in one of the two calls instead.
namespace velmo::calls {

/// Enters a call that somebody else has begun. Only while `entering` is held.
awaitable<Result<>> enter(std::shared_ptr<MessengerState> state, Offer offer, bool muted = false);

/// For a call of the user that nobody has heard of yet: when the one whom it is for rings already, that call
/// takes its place. Only while `entering` is held.
awaitable<bool> meet_caller(std::shared_ptr<MessengerState> state);

/// For an offer that comes when the user's own call rings there. False when it is none of that kind.
bool meet_halfway(MessengerState& state, const Offer& offer);

} // namespace velmo::calls
