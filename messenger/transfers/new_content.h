#pragma once
#include "core/bytes.h"
#include "messenger/error.h"
#include "platform/descriptor.h"

#include <filesystem>
#include <variant>

namespace velmo {

/// What the user sends, before it lies in the account's data: a file, held open so that it may be moved or
/// deleted meanwhile, or bytes in memory.
class NewContent {
public:
    /// Refuses everything that isn't an ordinary file: a pipe would never end.
    static Result<NewContent> open(std::variant<std::filesystem::path, Bytes> content);

    /// As it is now. The file may still grow or shrink.
    std::int64_t size() const { return m_size; }
    /// The bytes from there on, fewer only at the end.
    Result<Bytes> read(std::int64_t offset, std::size_t count) const;

private:
    Descriptor m_file;
    std::string m_name; ///< for errors
    Bytes m_bytes;
    std::int64_t m_size = 0;
};

} // namespace velmo
