#pragma once
#include <cstdint>
#include <filesystem>
#include <optional>

namespace velmo {

/// How many bytes this user can still write on the drive of a folder. If the folder doesn't exist yet, its
/// nearest existing parent is used.
std::optional<std::uint64_t> free_space_at(std::filesystem::path path);

} // namespace velmo
