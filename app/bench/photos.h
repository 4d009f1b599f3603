#pragma once
#include <string>

namespace velmo::bench {

/// Compares a chat with a thousand photos, into which fifty large ones are dropped, to a chat with as many
/// texts, in a separate process and account.
void run_with_photos(const std::string& server);

/// What that process does.
int measure_photos(int count, char** arguments);

} // namespace velmo::bench
