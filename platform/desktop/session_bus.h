#pragma once

namespace velmo {

/// Where no session bus runs, libraries start one on their own: that holds the window up, and the bus
/// outlives the program. Afterwards they find none instead. Call it before anything uses D-Bus.
void never_start_a_session_bus();

} // namespace velmo
