#pragma once
#include "core/json.h"

namespace velmo {

/// Tells whoever reads this program's output something, as one line. While a script works the window, velmo
/// says there what it would do to the rest of the desktop, and leaves that alone.
void report(const json::Object& line);

} // namespace velmo
