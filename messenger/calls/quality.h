#pragma once
#include "messenger/call_media.h"
#include "store/sqlite.h"

#include <cstdint>

namespace velmo {
class MessengerState;
}

namespace velmo::calls {

/// The user's choice for shared screens, or the usual one.
ScreenQuality screen_quality(MessengerState& state);
sqlite::Result<void> keep_screen_quality(sqlite::Connection& db, const ScreenQuality& quality);

/// The next quality that there is.
ScreenQuality next_quality(std::uint32_t size, std::uint32_t rate);

} // namespace velmo::calls
