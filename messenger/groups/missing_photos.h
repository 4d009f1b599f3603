#pragma once
#include "messenger/intake/handlers.h"

/// The photo of a group is only sent with the change that sets it. Anybody who missed it, or had to replace
/// it for a while, can ask the other members, even if the person who set it has left.
namespace velmo::groups {

/// Asks for missing photos, each member only rarely.
void ask_for_photos(MessengerState& state);
/// A member is asking for the photo.
sqlite::Result<void> answer_photo_question(const Incoming& in);
/// A member has answered. Returns true if the group now has its photo.
sqlite::Result<bool> take_missing_photo(const Incoming& in);

} // namespace velmo::groups
