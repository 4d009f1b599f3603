#pragma once
#include "messenger/calls/table.h"

#include <cstdint>

namespace velmo::calls {

/// Takes in what the call of that serial tells: changes its record, and tells the window. Runs on
/// Calls::reports. What an earlier call still says changes nothing.
void take_report(MessengerState& state, std::uint64_t serial, rtc::CallReport report);

} // namespace velmo::calls
