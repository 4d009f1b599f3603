#include "platform/free_space.h"

#include <cerrno>
#include <sys/statvfs.h>

namespace velmo {

std::optional<std::uint64_t> free_space_at(std::filesystem::path path) {
    std::error_code no_working_folder;
    path = std::filesystem::absolute(path, no_working_folder);
    struct statvfs drive{};
    while (::statvfs(path.c_str(), &drive) != 0) {
        if (errno != ENOENT || !path.has_relative_path())
            return std::nullopt;
        path = path.parent_path();
    }
    return static_cast<std::uint64_t>(drive.f_bavail) * drive.f_frsize;
}

} // namespace velmo
