#pragma once
#include "core/bytes.h"

#include <QString>

#include <filesystem>
#include <memory>
#include <variant>
#include <vector>

namespace velmo {

/// A file that the user wants to send: one on disk, or pasted content.
struct PendingFile {
    std::variant<std::filesystem::path, std::shared_ptr<const Bytes>> content;
    QString name;
    std::int64_t size = 0;

    static PendingFile of_bytes(const QString& name, Bytes content);
};

/// What somebody dropped or picked, sorted by type in the original order.
struct PickedPaths {
    std::vector<PendingFile> files;
    std::vector<std::filesystem::path> folders;
    int unreadable = 0; ///< how many can't be sent
};

/// Reads from disk, so don't call it on the window's thread.
PickedPaths look_at(const std::vector<std::filesystem::path>& paths);

} // namespace velmo
