#include "app/files/pending_file.h"

#include <unistd.h>

namespace velmo {

namespace fs = std::filesystem;

PendingFile PendingFile::of_bytes(const QString& name, Bytes content) {
    const auto size = std::ssize(content);
    return {.content = std::make_shared<const Bytes>(std::move(content)), .name = name, .size = size};
}

PickedPaths look_at(const std::vector<fs::path>& paths) {
    PickedPaths found;
    for (const fs::path& path : paths) {
        std::error_code error;
        const bool is_link = fs::is_symlink(path, error);
        const auto kind = fs::status(path, error).type();
        const auto size = kind == fs::file_type::regular ? fs::file_size(path, error) : 0;
        if (kind == fs::file_type::directory && !is_link)
            found.folders.push_back(path);
        else if (kind == fs::file_type::regular && !error && ::access(path.c_str(), R_OK) == 0)
            found.files.push_back({.content = path,
                                   .name = QString::fromStdString(path.filename().native()),
                                   .size = static_cast<std::int64_t>(size)});
        else
            ++found.unreadable;
    }
    return found;
}

} // namespace velmo
