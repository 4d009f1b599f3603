#include "platform/file_io.h"

#include "core/secret.h"
#include "core/try.h"

#include <fmt/format.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <sys/stat.h>
#include <system_error>
#include <tuple>
#include <utility>

namespace velmo {

namespace fs = std::filesystem;

namespace {

std::unexpected<FileError> failure(const char* tried, const fs::path& path, int number = errno) {
    return std::unexpected(FileError{tried, path, number});
}

fs::path folder_of(const fs::path& path) { return path.has_parent_path() ? path.parent_path() : "."; }

/// A new or removed name is only safely on disk once its folder has been flushed.
FileResult<void> flush_name(const fs::path& path) {
    Descriptor folder(::open(folder_of(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Some file systems can't flush a folder, and report that.
    if (!folder || (::fsync(folder.number()) != 0 && errno != EINVAL && errno != ENOTSUP))
        return failure("flush", path);
    return {};
}

/// The beginning of the names of a file's unfinished replacements, which are hidden files beside it.
/// Shortened, because names have at most 255 bytes.
std::string unfinished_prefix(const fs::path& target) {
    return fmt::format(".{}.new-", target.filename().native().substr(0, 200));
}

fs::path unfinished_name(const fs::path& target) {
    auto random = random_bytes<8>();
    return folder_of(target) / fmt::format("{}{:02x}", unfinished_prefix(target), fmt::join(random, ""));
}

FileResult<bool> rename_if_free(const fs::path& from, const fs::path& to) {
    if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno == EINVAL) { // some file systems don't support this; there, an empty file reserves the name
        const Descriptor place(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
        if (place && ::rename(from.c_str(), to.c_str()) == 0)
            return true;
    }
    if (errno == EEXIST)
        return false;
    return failure("write", to);
}

} // namespace

std::string FileError::text() const {
    return fmt::format("can't {} {}: {}", tried, path.filename().native(),
                       std::generic_category().message(number));
}

FileResult<FileReplacement> FileReplacement::create(const fs::path& target) {
    auto temporary = unfinished_name(target);
    Descriptor file(::open(temporary.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file)
        return failure("write", target);
    return FileReplacement(target, std::move(temporary), std::move(file));
}

FileReplacement::FileReplacement(fs::path target, fs::path temporary, Descriptor file)
    : m_target(std::move(target)), m_temporary(std::move(temporary)), m_file(std::move(file)) {}

FileReplacement::FileReplacement(FileReplacement&& other) noexcept
    : m_target(std::move(other.m_target)), m_temporary(std::exchange(other.m_temporary, {})),
      m_file(std::move(other.m_file)) {}

FileReplacement::~FileReplacement() {
    if (!m_temporary.empty())
        ::unlink(m_temporary.c_str());
}

FileResult<void> FileReplacement::write(ByteView bytes) {
    while (!bytes.empty()) {
        auto written = ::write(m_file.number(), bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            return failure("write", m_target);
        bytes = bytes.subspan(static_cast<std::size_t>(written));
    }
    return {};
}

FileResult<void> FileReplacement::finish() {
    if (::fsync(m_file.number()) != 0)
        return failure("write", m_target);
    if (::rename(m_temporary.c_str(), m_target.c_str()) != 0)
        return failure("replace", m_target);
    m_temporary.clear();
    return flush_name(m_target);
}

FileResult<bool> FileReplacement::finish_as_new(const fs::path& target) {
    if (::fsync(m_file.number()) != 0)
        return failure("write", target);
    if (!TRY(rename_if_free(m_temporary, target)))
        return false;
    m_temporary.clear();
    TRY(flush_name(target));
    return true;
}

namespace files {

FileResult<std::optional<Bytes>> read(const fs::path& path) {
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file && errno == ENOENT)
        return std::nullopt;
    if (!file)
        return failure("read", path);

    // Small files, which include keys, are read in one piece: a growing buffer would leave copies in freed
    // memory.
    constexpr std::size_t piece = 65'536;
    Bytes content;
    for (std::size_t filled = 0;;) {
        if (filled == content.size())
            content.resize(filled + piece);
        auto count = ::read(file.number(), content.data() + filled, content.size() - filled);
        if (count < 0 && errno != EINTR)
            return failure("read", path);
        filled += static_cast<std::size_t>(std::max<ssize_t>(count, 0));
        if (count == 0) {
            content.resize(filled);
            return content;
        }
    }
}

FileResult<bool> exists(const fs::path& path) {
    struct stat found{};
    if (::lstat(path.c_str(), &found) == 0)
        return true;
    if (errno == ENOENT || errno == ENOTDIR)
        return false;
    return failure("look at", path);
}

FileResult<void> replace(const fs::path& path, ByteView content) {
    auto replacement = TRY(FileReplacement::create(path));
    TRY(replacement.write(content));
    return replacement.finish();
}

FileResult<void> replace_or_undo(const fs::path& path, ByteView content) {
    auto before = TRY(read(path));
    auto replaced = replace(path, content);
    if (!replaced)
        std::ignore = before ? replace(path, *before) : files::remove(path);
    return replaced;
}

FileResult<void> remove(const fs::path& path) {
    if (::unlink(path.c_str()) == 0)
        TRY(flush_name(path));
    else if (errno != ENOENT)
        return failure("remove", path);
    return remove_unfinished(path);
}

FileResult<void> remove_unfinished(const fs::path& path) {
    std::error_code error;
    auto prefix = unfinished_prefix(path);
    for (fs::directory_iterator entry(folder_of(path), error), end; !error && entry != end;
         entry.increment(error)) {
        if (entry->path().filename().native().starts_with(prefix) && ::unlink(entry->path().c_str()) != 0)
            return failure("remove", entry->path());
    }
    if (error && error != std::errc::no_such_file_or_directory)
        return failure("read", folder_of(path), error.value());
    return {};
}

FileResult<void> remove_folder(const fs::path& path) {
    std::error_code error;
    auto removed = fs::remove_all(path, error);
    if (error)
        return failure("remove", path, error.value());
    return removed == 0 ? FileResult<void>() : flush_name(path);
}

FileResult<void> rename(const fs::path& from, const fs::path& to) {
    if (::rename(from.c_str(), to.c_str()) != 0)
        return failure("move", from);
    return flush_name(to);
}

FileResult<void> create_private_folder(const fs::path& path) {
    if (::mkdir(path.c_str(), 0700) == 0)
        return flush_name(path);
    if (errno == ENOENT && path.has_parent_path() && path.parent_path() != path) {
        TRY(create_private_folder(path.parent_path()));
        return create_private_folder(path);
    }
    auto number = errno;
    std::error_code unreadable;
    if (number == EEXIST && fs::is_directory(path, unreadable))
        return {};
    return failure("make", path, number);
}

} // namespace files
} // namespace velmo
