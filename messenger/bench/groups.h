#pragma once
#include <filesystem>

namespace velmo::bench {

/// What a group takes whose members have talked for years, and one that somebody joins late.
void measure_groups(const std::filesystem::path& folder);

} // namespace velmo::bench
