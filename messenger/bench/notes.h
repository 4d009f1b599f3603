#pragma once
#include <string>

namespace velmo::bench {

/// What two people take who write in one long note.
void measure_notes(const std::string& server);

} // namespace velmo::bench
