#pragma once
#include <string>

namespace velmo::bench {

/// With many stickers and GIFs, in a process of its own.
void run_with_stickers(const std::string& server);
int measure_stickers(int count, char** arguments);

} // namespace velmo::bench
