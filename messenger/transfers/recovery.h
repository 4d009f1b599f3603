#pragma once

namespace velmo {

class MessengerState;

/// Goes on where an earlier run was interrupted, as far as that needs no server. Returns at once. Comes
/// before anything is fetched.
void go_on_with_files(MessengerState& state);

} // namespace velmo
