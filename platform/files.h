#pragma once
#include "core/bytes.h"
#include "platform/descriptor.h"

#include <expected>
#include <filesystem>
#include <optional>
#include <string>

/// Files as velmo keeps them: readable for their owner alone, and replaced whole or not at all, whether the
/// program is killed, the disk is full or the power fails. All of this blocks: never on the window's thread.
namespace velmo {

struct FileError {
    const char* tried = ""; ///< the step as a verb: "read", "write", "remove", ...
    std::filesystem::path path;
    int number = 0; ///< errno

    /// "can't write velmo.key: No space left on device"
    std::string text() const;
};

template <class T> using FileResult = std::expected<T, FileError>;

/// A file that is written beside the one it will replace. Gone without a trace unless finish() succeeds.
class FileReplacement {
public:
    static FileResult<FileReplacement> create(const std::filesystem::path& target);
    FileReplacement(FileReplacement&& other) noexcept;
    FileReplacement& operator=(FileReplacement&&) = delete;
    ~FileReplacement();

    FileResult<void> write(ByteView bytes);

    /// Puts the new file in the place of the old one, safely on disk. When the last step of all fails,
    /// flushing the folder, the new file is in place already, but a power cut may still bring back the old
    /// one.
    FileResult<void> finish();
    /// Gives it a name that nobody has taken, in the same folder. False when somebody has: there may be
    /// another.
    FileResult<bool> finish_as_new(const std::filesystem::path& target);

private:
    FileReplacement(std::filesystem::path target, std::filesystem::path temporary, Descriptor file);

    std::filesystem::path m_target;
    std::filesystem::path m_temporary; ///< empty once it has taken its place
    Descriptor m_file;
};

namespace files {

/// The whole content; none when there is no such file.
FileResult<std::optional<Bytes>> read(const std::filesystem::path& path);

/// Whether there is anything under this name.
FileResult<bool> exists(const std::filesystem::path& path);

FileResult<void> replace(const std::filesystem::path& path, ByteView content);

/// The same for small files on which others depend: after an error the old content is there, even when only
/// the last step failed. Only a disk that has stopped taking anything can prevent that.
FileResult<void> replace_or_undo(const std::filesystem::path& path, ByteView content);

/// Removes a file and what interrupted replacements of it left behind. A missing file is fine.
FileResult<void> remove(const std::filesystem::path& path);

/// Removes only what interrupted replacements of this file left behind.
FileResult<void> remove_unfinished(const std::filesystem::path& path);

/// Removes a folder with everything in it. A missing folder is fine.
FileResult<void> remove_folder(const std::filesystem::path& path);

/// Moves a file or folder to a name in the same folder that isn't taken by a full folder.
FileResult<void> rename(const std::filesystem::path& from, const std::filesystem::path& to);

/// Makes a folder, and its missing parents, for its owner alone. An existing one stays as it is.
FileResult<void> create_private_folder(const std::filesystem::path& path);

} // namespace files
} // namespace velmo
