#include "messenger/transfers/new_content.h"

#include "core/try.h"
#include "store/store_error.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <sys/stat.h>

namespace velmo {
namespace {

std::unexpected<MessengerError> failure(const std::string& name, int number = errno) {
    return std::unexpected<MessengerError>(
        StoreError(FileError{.tried = "read", .path = name, .number = number}));
}

} // namespace

Result<NewContent> NewContent::open(std::variant<std::filesystem::path, Bytes> content) {
    NewContent opened;
    if (auto* bytes = std::get_if<Bytes>(&content)) {
        opened.m_bytes = std::move(*bytes);
        opened.m_size = std::ssize(opened.m_bytes);
        return opened;
    }
    const auto& path = std::get<std::filesystem::path>(content);
    opened.m_name = path.filename();
    // Without blocking: opening a pipe would wait for somebody to write into it.
    opened.m_file = Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat found{};
    if (!opened.m_file || ::fstat(opened.m_file.number(), &found) != 0)
        return failure(opened.m_name);
    if (!S_ISREG(found.st_mode))
        return failure(opened.m_name, S_ISDIR(found.st_mode) ? EISDIR : EINVAL);
    opened.m_size = found.st_size;
    opened.m_modified = found.st_mtim.tv_sec * 1'000'000'000 + found.st_mtim.tv_nsec;
    return opened;
}

Result<Bytes> NewContent::read(std::int64_t offset, std::size_t count) const {
    if (!m_file) {
        const auto rest = ByteView(m_bytes).subspan(std::min<std::size_t>(offset, m_bytes.size()));
        const auto part = rest.first(std::min(count, rest.size()));
        return Bytes(part.begin(), part.end());
    }
    Bytes bytes(count);
    std::size_t filled = 0;
    while (filled < count) {
        const auto got = ::pread(m_file.number(), bytes.data() + filled, count - filled,
                                 offset + static_cast<std::int64_t>(filled));
        if (got < 0 && errno != EINTR)
            return failure(m_name);
        if (got == 0)
            break;
        filled += static_cast<std::size_t>(std::max<ssize_t>(got, 0));
    }
    bytes.resize(filled);
    return bytes;
}

} // namespace velmo
