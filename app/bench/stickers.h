#pragma once
#include <string>

namespace velmo::bench {

/// Measures many stickers and GIFs in a separate process.
void run_with_stickers(const std::string& server);
int measure_stickers(int count, char** arguments);

} // namespace velmo::bench
