#pragma once
#include <cstdint>
#include <filesystem>
#include <optional>

namespace velmo {

/// How many bytes this user may still write on the drive of a folder. For a folder that doesn't exist yet,
/// the nearest one above it answers.
std::optional<std::uint64_t> free_space_at(std::filesystem::path path);

} // namespace velmo
