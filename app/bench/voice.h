#pragma once
#include <string>

namespace velmo::bench {

/// Measures playing and recording voice notes with a private sound server.
void run_with_voice(const std::string& server);

/// The same in this process, which hasn't played anything before.
int measure_voice(int count, char** arguments);

} // namespace velmo::bench
