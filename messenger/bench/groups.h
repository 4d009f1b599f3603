#pragma once
#include <filesystem>

namespace velmo::bench {

/// Measures a group whose members have talked for years, and one that somebody joins late.
void measure_groups(const std::filesystem::path& folder);

} // namespace velmo::bench
