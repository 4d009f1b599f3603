#pragma once
#include <QFuture>
#include <QThreadPool>

#include <filesystem>
#include <stop_token>
#include <vector>

namespace velmo {

/// Makes files out of folders, since only files can be sent. They lie in a place of velmo's own until it
/// starts the next time: by then they are sent.
class FolderPacker {
public:
    /// Empties the place. It must be private to the user.
    explicit FolderPacker(std::filesystem::path place);
    /// Gives up what isn't finished.
    ~FolderPacker();
    FolderPacker(const FolderPacker&) = delete;
    FolderPacker& operator=(const FolderPacker&) = delete;

    /// The archives, each named after its folder. Those that couldn't be made are missing; the log says why.
    QFuture<std::vector<std::filesystem::path>> pack(std::vector<std::filesystem::path> folders);

private:
    std::filesystem::path m_place;
    std::stop_source m_end;
    QThreadPool m_worker; ///< of one thread: one after the other
};

} // namespace velmo
