#pragma once
#include "messenger/messages.h"

namespace velmo {

class MessengerState;

/// Stores and queues what the user writes, as one message or several, and returns the id of the first. Must
/// run in turn with the user's other operations.
Result<std::string> send_text(MessengerState& state, const std::string& conversation, const Draft& draft);

} // namespace velmo
