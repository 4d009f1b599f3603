#pragma once
#include <string>

namespace velmo::bench {

/// A chat with a thousand photos, and fifty large ones dropped into it, beside a chat with as many texts: in
/// a process and an account of its own.
void run_with_photos(const std::string& server);

/// What that process does.
int measure_photos(int count, char** arguments);

} // namespace velmo::bench
