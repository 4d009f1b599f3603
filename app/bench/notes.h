#pragma once
#include <string>

namespace velmo::bench {

/// Measures a shared note of maximum length that two people have open, each in their own window, process and
/// account.
void run_with_notes(const std::string& server);

/// What that process does.
int measure_notes(int count, char** arguments);

} // namespace velmo::bench
