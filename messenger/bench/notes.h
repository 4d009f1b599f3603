#pragma once
#include <string>

namespace velmo::bench {

/// Measures two people writing in the same long note.
void measure_notes(const std::string& server);

} // namespace velmo::bench
