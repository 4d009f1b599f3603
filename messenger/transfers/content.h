#pragma once
#include "messenger/engine/async.h"
#include "messenger/error.h"
#include "rtc/transfer.h"
#include "store/rows.h"
#include "store/store_error.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>

/// The content of a file, which lies in blocks in the account's data. It may be larger than memory, and texts
/// are stored beside it: everything happens a few blocks at a time.
namespace velmo {

class MessengerState;

namespace content {

/// So many blocks go into one transaction. That is twice as fast as one for each, and others wait for some
/// hundredths of a second.
inline constexpr std::size_t at_once = 4;

/// Stores blocks of a file on its way, and how far it is. False when it isn't on its way any more: deleting a
/// message ends its transfer. Blocks come after their file's row; without one they are removed.
std::expected<bool, StoreError> store(MessengerState& state, const std::string& file,
                                      std::span<const rtc::Block> blocks, double progress);

/// Where the content of a file lies that is here: in the account's data, or in a folder.
class Source {
public:
    /// None when it isn't here, also because the user has moved the saved copy.
    static std::optional<Source> find(const FileRow& file);
    /// As it was stored, whatever the file's row says.
    static Source stored(const FileRow& file) { return {file.id, file.size, {}}; }
    /// A file anywhere on this PC.
    static Source file(std::filesystem::path path) { return {{}, 0, std::move(path)}; }

    /// Empty behind the last block.
    Result<Bytes> read(MessengerState& state, std::uint32_t block) const;
    const std::filesystem::path& saved_copy() const { return m_copy; } ///< empty for the account's data

private:
    Source(std::string file, std::int64_t size, std::filesystem::path copy)
        : m_file(std::move(file)), m_size(size), m_copy(std::move(copy)) {}

    std::string m_file;
    std::int64_t m_size;
    std::filesystem::path m_copy;
};

/// Hands over one block after the other, on the workers.
awaitable<Result<>> read_all(std::shared_ptr<MessengerState> state, Source source,
                             std::function<Result<>(ByteView)> take);
/// As base64url.
awaitable<Result<std::string>> digest(std::shared_ptr<MessengerState> state, Source source);

/// Removes what is stored of a file that the caller has claimed.
awaitable<void> clear(std::shared_ptr<MessengerState> state, std::string file);
/// Removes, in the background, what is left of deleted chats, and all blocks that belong to nothing any more:
/// their message is gone, or their file lies in a folder. To be called after each such change; a later start
/// does what was left.
void tidy(MessengerState& state);

} // namespace content
} // namespace velmo
