#pragma once

namespace velmo::forwarding {

/// Keeps WebRTC's library from writing to standard error.
void quiet_library();

} // namespace velmo::forwarding
