#pragma once

namespace velmo {

class MessengerState;

/// Resumes the transfers of an earlier run, as far as that doesn't need the server. Returns immediately. Must
/// run before anything is fetched.
void go_on_with_files(MessengerState& state);

} // namespace velmo
