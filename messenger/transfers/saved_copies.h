#pragma once
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>

namespace velmo {

/// The digests of files in the user's folders, as long as these don't change. Reading a large one for every
/// member of a group would keep the drive busy.
class SavedCopies {
public:
    /// What changes with the file: its size and the time of its last change. Empty when it can't be read.
    static std::string stamp_of(const std::filesystem::path& path);

    std::optional<std::string> known(const std::filesystem::path& path) const;
    /// The stamp is from before the file was read.
    void note(const std::filesystem::path& path, std::string stamp, std::string digest);

private:
    struct Entry {
        std::string stamp;
        std::string digest;
    };
    mutable std::mutex m_lock;
    std::map<std::filesystem::path, Entry> m_entries;
};

} // namespace velmo
