#pragma once
#include "messenger/call_media.h"
#include "store/sqlite.h"

#include <cstdint>

namespace velmo {
class MessengerState;
}

/// The user's choices for all calls.
namespace velmo::calls {

enum class DeviceKind : std::uint8_t { Microphone, Speaker, Camera };
/// Returns nothing for the system's default.
std::optional<std::string> chosen_device(MessengerState& state, DeviceKind kind);
Result<> choose_device(MessengerState& state, DeviceKind kind, const std::optional<std::string>& id);

/// The quality for shared screens: the user's, or the default.
ScreenQuality screen_quality(MessengerState& state);
sqlite::Result<void> keep_screen_quality(sqlite::Connection& db, const ScreenQuality& quality);

/// The closest quality that is supported.
ScreenQuality next_quality(std::uint32_t size, std::uint32_t rate);

} // namespace velmo::calls
