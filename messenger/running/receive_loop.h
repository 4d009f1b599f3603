#pragma once
#include "messenger/engine/async.h"

#include <memory>

namespace velmo {

class MessengerState;

/// Processes everything that the server sends, one event after the other, for as long as the messenger runs.
awaitable<void> receive_loop(std::shared_ptr<MessengerState> state);

} // namespace velmo
