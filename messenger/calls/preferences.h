#pragma once
#include "messenger/call_media.h"
#include "store/sqlite.h"

#include <cstdint>

namespace velmo {
class MessengerState;
}

/// What the user has chosen for all calls.
namespace velmo::calls {

enum class DeviceKind : std::uint8_t { Microphone, Speaker, Camera };
/// None: whatever the system prefers.
std::optional<std::string> chosen_device(MessengerState& state, DeviceKind kind);
Result<> choose_device(MessengerState& state, DeviceKind kind, const std::optional<std::string>& id);

/// For shared screens, or the usual one.
ScreenQuality screen_quality(MessengerState& state);
sqlite::Result<void> keep_screen_quality(sqlite::Connection& db, const ScreenQuality& quality);

/// The next quality that there is.
ScreenQuality next_quality(std::uint32_t size, std::uint32_t rate);

} // namespace velmo::calls
