#pragma once
#include "core/json.h"

namespace velmo {

/// Prints a line for whoever reads this program's output. While a script operates the window, velmo reports
/// what it would do to the rest of the desktop instead of doing it.
void report(const json::Object& line);

} // namespace velmo
