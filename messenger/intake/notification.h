#pragma once
#include "messenger/event.h"
#include "messenger/intake/handlers.h"

#include <optional>

namespace velmo {

/// The notification for an envelope that has just been processed and brought something new; nothing if it
/// doesn't deserve one.
sqlite::Result<std::optional<events::MessageArrived>> notification(const Incoming& in,
                                                                   const std::optional<std::string>& mid);

} // namespace velmo
