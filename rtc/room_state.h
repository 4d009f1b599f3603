#pragma once
#include <cstdint>

namespace velmo::rtc {

/// The state of the connection to a room on the account server.
enum class RoomState : std::uint8_t {
    Connecting,
    Joined,
    Closed, ///< the last event, unless the connection was given up by its owner
    Unauthorized,
    Full,
};

} // namespace velmo::rtc
