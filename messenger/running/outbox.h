#pragma once
#include "messenger/engine/async.h"

#include <memory>

namespace velmo {

class MessengerState;

/// Sends everything that is queued, for as long as the messenger runs: to several people at once, but to each
/// of them one envelope after the other, in the order they were queued. Whatever can't be sent now is tried
/// again at the next wake_outbox(), and every 15 seconds.
///
/// A message counts as sent once the server has accepted one of its copies. Copies that the server refuses
/// are kept so that the user can try again. If it refuses all of them, the message has failed.
awaitable<void> outbox_loop(std::shared_ptr<MessengerState> state);

} // namespace velmo
