#pragma once
#include "messenger/engine/async.h"
#include "store/sqlite.h"

#include <memory>
#include <set>
#include <string>

namespace velmo {

class MessengerState;

/// Removes expired messages; anything about them that still has to be sent stays in the outbox. Runs in the
/// caller's write transaction and removes a limited number at a time. Returns the chats that changed; none
/// means that nothing is left to do.
sqlite::Result<std::set<std::string>> remove_expired(sqlite::Connection& db);

/// Removes messages when they expire, for as long as the messenger runs.
awaitable<void> expiry_loop(std::shared_ptr<MessengerState> state);

} // namespace velmo
