#pragma once

namespace velmo {

/// If no session bus is running, libraries would start one by themselves, which delays the window and
/// outlives the program. This makes them find no bus instead. Call it before anything uses D-Bus.
void never_start_a_session_bus();

} // namespace velmo
