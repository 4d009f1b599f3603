#pragma once
#include "messenger/engine/async.h"

#include <memory>

namespace velmo {

class MessengerState;

/// Sends what is queued for as long as the messenger runs: to several people at once, and to each of them one
/// envelope after the other in the order of queueing. What can't go now stays: it is tried again at the next
/// wake_outbox(), and every 15 seconds.
///
/// A message is sent when the server has taken the first of its copies. A copy that the server refuses is
/// kept, for the user to try again. When that was the last one, and none was taken, the message has failed.
awaitable<void> outbox_loop(std::shared_ptr<MessengerState> state);

} // namespace velmo
