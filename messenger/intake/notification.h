#pragma once
#include "messenger/event.h"
#include "messenger/intake/handlers.h"

#include <optional>

namespace velmo {

/// What the user is told about an envelope that has just been taken in and brought something new; none when
/// it isn't worth it.
sqlite::Result<std::optional<events::MessageArrived>> notification(const Incoming& in,
                                                                   const std::optional<std::string>& mid);

} // namespace velmo
