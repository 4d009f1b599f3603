#pragma once
#include "core/identity.h"

namespace velmo {

class MessengerState;

/// Tells the server whose presence the user wants to know: contacts, those whom the user asked, and the
/// members of the user's groups and whoever has to hear of one, but nobody who is blocked. To be called after
/// each change to these. Whoever isn't among them any more doesn't count as online, and hears nothing of the
/// user.
void refresh_watch(MessengerState& state);

/// Nobody counts as online any more, or as typing: the link went down.
void forget_presence(MessengerState& state);
/// One person doesn't: they left, or the user doesn't want to know.
void forget_presence(MessengerState& state, const AccountId& account);

} // namespace velmo
