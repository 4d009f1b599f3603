#pragma once
#include "messenger/calls/table.h"

#include <cstdint>

namespace velmo::calls {

/// Processes a report from the call with this serial: updates the call's record and informs the window. Runs
/// on KnownCalls::reports. Reports from earlier calls are ignored.
void take_report(MessengerState& state, std::uint64_t serial, rtc::CallReport report);

} // namespace velmo::calls
