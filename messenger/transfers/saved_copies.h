#pragma once
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace velmo {

/// Remembers the digests of files in the user's folders as long as these don't change. Otherwise a large file
/// would be read again for every member of a group.
class SavedCopies {
public:
    /// A value that changes with the file: its size and modification time. Empty if the file can't be read.
    static std::string stamp_of(const std::filesystem::path& path);

    std::optional<std::string> known(const std::filesystem::path& path) const;
    /// Get the stamp before reading the file.
    void add(const std::filesystem::path& path, std::string stamp, std::string digest);

private:
    struct Entry {
        std::string stamp;
        std::string digest;
    };
    mutable std::mutex m_lock;
    std::map<std::filesystem::path, Entry> m_entries;
};

} // namespace velmo
