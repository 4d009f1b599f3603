#pragma once
#include <string>

namespace velmo::bench {

/// The shared note of two people, as long as one may be, in a window of each: in a process and accounts of
/// their own.
void run_with_notes(const std::string& server);

/// What that process does.
int measure_notes(int count, char** arguments);

} // namespace velmo::bench
