#pragma once
#include <string>

namespace velmo::bench {

/// Measures what the program costs while nobody uses it.
void measure_rest(const std::string& server);

} // namespace velmo::bench
