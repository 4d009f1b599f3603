#pragma once
#include "core/status.h"
#include "messenger/error.h"

namespace velmo {

class MessengerState;

/// The user's own status: stored with the account and sent to everybody who is online.
namespace status {

/// The status in effect now. If it can't be read, the default one.
MyStatus mine(MessengerState& state);
/// Cleans and stores a status. Call announce() to tell others.
Result<> store(MessengerState& state, MyStatus status);
/// Tells the server, the window and, if it is news to them, the people who are online.
void announce(MessengerState& state);
/// Ends the expired parts of the status, and announces that.
void lapse(MessengerState& state);
/// Tells one person who has just come online.
void announce_to(MessengerState& state, std::string_view account);

} // namespace status
} // namespace velmo
