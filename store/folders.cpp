/*
 * Creates a folder by trying mkdir first; only if that reports a missing parent does it make the
 * parent and try again.
 */
#include "store/folders.h"

#include <cerrno>
#include <sys/stat.h>

namespace velmo {

std::expected<void, StoreError::Io> make_private_folder(const std::filesystem::path& folder) {
    // The parent of a relative one-part path is empty, which ends the recursion.
    if (folder.empty() || ::mkdir(folder.c_str(), 0700) == 0)
        return {};
    int reason = errno;
    if (reason == ENOENT) {
        TRY(make_private_folder(folder.parent_path()));
        return make_private_folder(folder);
    }
    std::error_code ignored;
    if (std::filesystem::is_directory(folder, ignored))
        return {};
    return std::unexpected(StoreError::Io(reason, folder));
}

} // namespace velmo
