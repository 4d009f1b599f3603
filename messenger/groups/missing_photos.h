#pragma once
#include "messenger/intake/handlers.h"

/// The picture of a group comes only with the change that sets it. Whoever has missed it, or had to put
/// another one in its place for a while, asks the other members, also when the one who set it has gone.
namespace velmo::groups {

/// Asks for what is missing, each member rarely.
void ask_for_photos(MessengerState& state);
/// Somebody asks.
sqlite::Result<void> answer_photo_question(const Incoming& in);
/// Somebody has answered. True when the group has its photo now.
sqlite::Result<bool> take_missing_photo(const Incoming& in);

} // namespace velmo::groups
