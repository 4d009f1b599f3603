#pragma once

namespace velmo {

class MessengerState;

namespace groups {

/// Asks for missing photos of groups, each member only rarely. A photo is only sent with the change that sets
/// it. Anybody who missed it, or had to replace it for a while, can ask the other members, even if the person
/// who set it has left.
void ask_for_photos(MessengerState& state);

} // namespace groups
} // namespace velmo
