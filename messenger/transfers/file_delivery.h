#pragma once
#include "messenger/engine/async.h"

#include <memory>
#include <string>
#include <string_view>

/// Sends the message of a file whose content is in the account's data, and decides how the others get that
/// content.
namespace velmo {

class MessengerState;

namespace sending {

/// Includes small content in the message. Otherwise a copy is left on the server if somebody is offline, or
/// the others fetch the file from here. While the server can't be reached, the file waits: see go_on().
awaitable<void> deliver(std::shared_ptr<MessengerState> state, std::string id);

/// A file can't be sent any more. Its message says why.
void give_up(MessengerState& state, const std::string& conversation, const std::string& file,
             std::string_view reason);

} // namespace sending
} // namespace velmo
