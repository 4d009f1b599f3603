#pragma once
#include <expected>
#include <filesystem>
#include <stop_token>
#include <string>

namespace velmo {

/// Packs a folder and everything in it into a new ZIP file, under the folder's name. On an error no file is
/// left, and the text is for the log. Links, pipes, devices and the like are left out. May take minutes; the
/// token cancels it.
std::expected<void, std::string> pack_folder(const std::filesystem::path& folder, const std::string& name,
                                             const std::filesystem::path& archive,
                                             const std::stop_token& end = {});

} // namespace velmo
