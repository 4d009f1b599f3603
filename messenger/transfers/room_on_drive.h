#pragma once
#include <cstdint>
#include <filesystem>

namespace velmo {

/// Whether so many bytes fit on the drive of a folder. Some room is left: texts must be stored too.
bool has_room(const std::filesystem::path& folder, std::int64_t bytes);

} // namespace velmo
