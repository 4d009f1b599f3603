#pragma once
#include <string>

namespace velmo::bench {

/// Measures locking and unlocking the full account.
void run_locking(const std::string& server);
/// The same in this process.
int measure_locking(int count, char** arguments);

/// Measures how much longer a start takes with the photos of 200 contacts.
void measure_contact_photos(const std::string& server);

} // namespace velmo::bench
