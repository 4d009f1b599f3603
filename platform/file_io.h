#pragma once
#include "core/bytes.h"
#include "platform/descriptor.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>

/// File operations as velmo needs them: files are readable only by their owner, and replaced completely or
/// not at all, even if the program is killed, the disk is full or the power fails. All of these block, so
/// never call them on the window's thread.
namespace velmo {

struct FileError {
    const char* tried = ""; ///< the failed step as a verb: "read", "write", "remove", ...
    std::filesystem::path path;
    int number = 0; ///< errno

    /// "can't write velmo.key: No space left on device"
    std::string text() const;
};

template <class T> using FileResult = std::expected<T, FileError>;

/// A new file that is written beside the one it will replace. It leaves no trace unless finish() succeeds.
class FileReplacement {
public:
    static FileResult<FileReplacement> create(const std::filesystem::path& target);
    FileReplacement(FileReplacement&& other) noexcept;
    FileReplacement& operator=(FileReplacement&&) = delete;
    ~FileReplacement();

    FileResult<void> write(ByteView bytes);

    /// Replaces the old file and flushes everything to disk. If only the last step fails, flushing the
    /// folder, the new file is already in place, but a power cut might bring back the old one.
    FileResult<void> finish();
    /// Moves the file to an unused name in the same folder. Returns false if the name is taken; try another
    /// one.
    FileResult<bool> finish_as_new(const std::filesystem::path& target);

private:
    FileReplacement(std::filesystem::path target, std::filesystem::path temporary, Descriptor file);

    std::filesystem::path m_target;
    std::filesystem::path m_temporary; ///< empty once the file is in place
    Descriptor m_file;
};

namespace files {

/// The whole content; nothing if there is no such file.
FileResult<std::optional<Bytes>> read(const std::filesystem::path& path);

/// Whether there is anything with this name.
FileResult<bool> exists(const std::filesystem::path& path);

FileResult<void> replace(const std::filesystem::path& path, ByteView content);

/// Like replace(), for small files that others depend on: after an error, the old content is still there,
/// even if only the last step failed. The only exception is a disk that no longer accepts any writes.
FileResult<void> replace_or_undo(const std::filesystem::path& path, ByteView content);

/// Removes a file and any leftovers of interrupted replacements. A missing file is fine.
FileResult<void> remove(const std::filesystem::path& path);

/// Removes only the leftovers of interrupted replacements of this file.
FileResult<void> remove_unfinished(const std::filesystem::path& path);

/// Removes a folder and everything in it. A missing folder is fine.
FileResult<void> remove_folder(const std::filesystem::path& path);

/// Renames a file or folder within its folder. The new name must not belong to a folder with contents.
FileResult<void> rename(const std::filesystem::path& from, const std::filesystem::path& to);

/// Creates a folder and its missing parents, accessible only to their owner. Existing ones stay as they are.
FileResult<void> create_private_folder(const std::filesystem::path& path);

} // namespace files
} // namespace velmo
