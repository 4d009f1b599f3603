#pragma once
#include <algorithm>
#include <filesystem>
#include <string>
#include <vector>

namespace velmo {

/// The names of the files in `folder` that this process has open.
inline std::vector<std::string> open_files(const std::filesystem::path& folder) {
    std::vector<std::string> files;
    std::error_code closed;
    for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
        const auto target = std::filesystem::read_symlink(file, closed);
        if (target.native().starts_with(folder.native()))
            files.push_back(target.filename());
    }
    return files;
}

} // namespace velmo
