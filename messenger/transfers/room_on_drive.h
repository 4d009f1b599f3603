#pragma once
#include <cstdint>
#include <filesystem>

namespace velmo {

/// Whether this many bytes fit on the drive of a folder, leaving some space for storing texts.
bool has_room(const std::filesystem::path& folder, std::int64_t bytes);

} // namespace velmo
