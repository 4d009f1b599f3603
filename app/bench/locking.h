#pragma once
#include <string>

namespace velmo::bench {

/// Locks and unlocks the full account, in this process.
void measure_locking(const std::string& server);

/// What the photos of 200 contacts add to a start.
void measure_contact_photos(const std::string& server);

} // namespace velmo::bench
