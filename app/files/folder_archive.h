#pragma once
#include <expected>
#include <filesystem>
#include <stop_token>
#include <string>

namespace velmo {

/// Packs a folder with everything under it into a new ZIP file, in which it has that name; none is left after
/// an error, which is a line for the log. Links are left out, as are pipes, devices and the like. May take
/// minutes: the token ends it.
std::expected<void, std::string> pack_folder(const std::filesystem::path& folder, const std::string& name,
                                             const std::filesystem::path& archive,
                                             const std::stop_token& end = {});

} // namespace velmo
