#pragma once
#include "core/status.h"
#include "messenger/error.h"

namespace velmo {

class MessengerState;

/// The user's own status: kept in the account's data, told to everybody who is online.
namespace status {

/// As it is in force now. What can't be read counts as the default.
MyStatus mine(MessengerState& state);
/// Cleans and stores a status. Tells nobody: announce() does.
Result<> store(MessengerState& state, MyStatus status);
/// Tells the server, the window, and those who are online when it is news to them.
void announce(MessengerState& state);
/// Ends what the user has limited to a time that is over, and tells so.
void lapse(MessengerState& state);
/// Tells one person who has just come online.
void announce_to(MessengerState& state, std::string_view account);

} // namespace status
} // namespace velmo
