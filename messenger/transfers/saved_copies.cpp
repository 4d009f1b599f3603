#include "messenger/transfers/saved_copies.h"

#include <fmt/format.h>

#include <sys/stat.h>

namespace velmo {

std::string SavedCopies::stamp_of(const std::filesystem::path& path) {
    struct stat file{};
    if (::stat(path.c_str(), &file) != 0)
        return {};
    return fmt::format("{} {} {}.{:09}", file.st_ino, file.st_size, file.st_mtim.tv_sec,
                       file.st_mtim.tv_nsec);
}

std::optional<std::string> SavedCopies::known(const std::filesystem::path& path) const {
    const auto stamp = stamp_of(path);
    std::lock_guard lock(m_lock);
    const auto found = m_entries.find(path);
    if (found == m_entries.end() || stamp.empty() || found->second.stamp != stamp)
        return std::nullopt;
    return found->second.digest;
}

void SavedCopies::add(const std::filesystem::path& path, std::string stamp, std::string digest) {
    std::lock_guard lock(m_lock);
    m_entries.insert_or_assign(path, Entry{.stamp = std::move(stamp), .digest = std::move(digest)});
}

} // namespace velmo
