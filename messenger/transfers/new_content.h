#pragma once
#include "core/bytes.h"
#include "messenger/error.h"
#include "platform/descriptor.h"

#include <filesystem>
#include <variant>

namespace velmo {

/// Something that the user is sending, before it is stored in the account's data: a file, kept open so that
/// it can be moved or deleted in the meantime, or bytes in memory.
class NewContent {
public:
    /// Only accepts regular files, because a pipe might never end.
    static Result<NewContent> open(std::variant<std::filesystem::path, Bytes> content);

    /// The current size. The file may still grow or shrink.
    std::int64_t size() const { return m_size; }
    bool is_file() const { return static_cast<bool>(m_file); }
    /// When the file was last written, in nanoseconds since 1970.
    std::int64_t modified() const { return m_modified; }
    /// The bytes from `offset` on; fewer than `count` only at the end.
    Result<Bytes> read(std::int64_t offset, std::size_t count) const;

private:
    Descriptor m_file;
    std::string m_name; ///< for error messages
    Bytes m_bytes;
    std::int64_t m_size = 0;
    std::int64_t m_modified = 0;
};

} // namespace velmo
