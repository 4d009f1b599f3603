#pragma once
#include "messenger/calls/table.h"
#include "messenger/engine/async.h"

#include <memory>
#include <string>

/// Handles two people calling each other, or their group, at the same moment. Instead of each hearing that
/// the other is busy, they meet in one of the two calls.
namespace velmo::calls {

/// Joins a call that somebody else started. Call this only while holding `entering`.
awaitable<Result<>> enter(std::shared_ptr<MessengerState> state, Offer offer, bool muted = false);

/// Checks a call of the user that hasn't been announced yet: if the person being called is already ringing
/// here, joins their call instead. Call this only while holding `entering`.
awaitable<bool> meet_caller(std::shared_ptr<MessengerState> state);

/// Handles an offer that arrives while the user's own call is ringing there. Returns false if the two calls
/// don't cross.
bool meet_halfway(MessengerState& state, const Offer& offer);

/// The same for an offer in a group, where another call may have begun at the same moment: everybody who has
/// heard of both goes on with the same one. Returns false if this call rings like any other.
bool meet_in_group(MessengerState& state, const Offer& offer);

} // namespace velmo::calls
