#pragma once
#include <string>

namespace velmo::bench {

/// Measures what can only be seen from inside, the pictures that the window draws while it is used, in a
/// separate process on one of Qt's platforms.
void run_inside(const std::string& server, const std::string& platform);

/// What that process does.
int measure_inside(int count, char** arguments);

} // namespace velmo::bench
