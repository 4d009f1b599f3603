#pragma once
#include <string>

namespace velmo::bench {

/// What the program takes while nobody uses it.
void measure_rest(const std::string& server);

} // namespace velmo::bench
