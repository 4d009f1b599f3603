#pragma once
#include <string>

namespace velmo::bench {

/// Voice notes, heard and recorded through a sound server of its own.
void run_with_voice(const std::string& server);

/// The same in this process, which has played nothing before.
int measure_voice(int count, char** arguments);

} // namespace velmo::bench
