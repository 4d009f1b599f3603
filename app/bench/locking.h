#pragma once
#include <string>

namespace velmo::bench {

/// Locks and unlocks the full account.
void run_locking(const std::string& server);
/// The same in this process.
int measure_locking(int count, char** arguments);

/// What the photos of 200 contacts add to a start.
void measure_contact_photos(const std::string& server);

} // namespace velmo::bench
