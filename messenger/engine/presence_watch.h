#pragma once
#include "core/identity.h"

namespace velmo {

class MessengerState;

/// Tells the server whose presence the user wants to know: contacts, people to whom the user sent a request,
/// members of the user's groups, and people who must be told about a group, but nobody who is blocked. Call
/// this after every change to any of them. People who aren't on the list any more count as offline and hear
/// nothing from the user.
void refresh_watch(MessengerState& state);

} // namespace velmo
