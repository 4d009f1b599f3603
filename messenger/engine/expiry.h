#pragma once
#include "messenger/engine/async.h"
#include "store/sqlite.h"

#include <memory>
#include <set>
#include <string>

namespace velmo {

class MessengerState;

/// Removes messages whose time is over. What of them still has to go out stays in the outbox. Runs in the
/// caller's write transaction, takes a portion at a time, and gives the chats that changed: none when nothing
/// is left to do.
sqlite::Result<std::set<std::string>> remove_expired(sqlite::Connection& db);

/// Does so when the time of one is over, for as long as the messenger runs, whatever else it does.
awaitable<void> expiry_loop(std::shared_ptr<MessengerState> state);

} // namespace velmo
