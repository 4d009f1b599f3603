#pragma once
#include <QFuture>
#include <QThreadPool>

#include <filesystem>
#include <stop_token>
#include <vector>

namespace velmo {

/// Makes files out of folders, since only files can be sent. They lie unencrypted in the account's folder
/// until clear() is called: when the account has closed, and before a start, since velmo may have been
/// killed.
class FolderPacker {
public:
    explicit FolderPacker(const std::filesystem::path& account_folder);
    /// Cancels unfinished work.
    ~FolderPacker();
    FolderPacker(const FolderPacker&) = delete;
    FolderPacker& operator=(const FolderPacker&) = delete;

    /// The archives, each named after its folder. Those that couldn't be created are missing; the log says
    /// why.
    QFuture<std::vector<std::filesystem::path>> pack(std::vector<std::filesystem::path> folders);

    /// Removes all that was packed for an account that isn't open.
    static void clear(const std::filesystem::path& account_folder);

private:
    std::filesystem::path m_place;
    std::stop_source m_end;
    QThreadPool m_worker; ///< with a single thread, so that archives are made one after the other
};

} // namespace velmo
