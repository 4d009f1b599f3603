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

/// The content of a file, stored as blocks in the account's data. It may be larger than the memory, and texts
/// are stored next to it, so everything is done a few blocks at a time.
namespace velmo {

class MessengerState;

namespace content {

/// The number of blocks in one transaction. This is twice as fast as storing them one by one, and others wait
/// only a few hundredths of a second.
inline constexpr std::size_t at_once = 4;

/// Stores blocks of a file that is being transferred, along with its progress. Returns false if the transfer
/// has ended, for example because the message was deleted. Blocks need the row of their file; without one,
/// they are removed.
std::expected<bool, StoreError> store(MessengerState& state, const std::string& file,
                                      std::span<const rtc::Block> blocks, double progress);

/// The place where the content of a complete file is stored: the account's data or a folder.
class Source {
public:
    /// Returns nothing if the content isn't here, or if the user has moved the saved copy.
    static std::optional<Source> find(const FileRow& file);
    /// The content in the account's data, whatever the file's row says.
    static Source stored(const FileRow& file) { return {file.id, file.size, {}}; }
    /// Any file on this PC.
    static Source file(std::filesystem::path path) { return {{}, 0, std::move(path)}; }

    /// Empty after the last block.
    Result<Bytes> read(MessengerState& state, std::uint32_t block) const;
    /// Empty if the content is in the account's data.
    const std::filesystem::path& saved_copy() const { return m_copy; }

private:
    Source(std::string file, std::int64_t size, std::filesystem::path copy)
        : m_file(std::move(file)), m_size(size), m_copy(std::move(copy)) {}

    std::string m_file;
    std::int64_t m_size;
    std::filesystem::path m_copy;
};

/// Passes on one block after the other, on the worker threads.
awaitable<Result<>> read_all(std::shared_ptr<MessengerState> state, Source source,
                             std::function<Result<>(ByteView)> take);
/// The digest as base64url.
awaitable<Result<std::string>> digest(std::shared_ptr<MessengerState> state, Source source);

/// Removes the stored blocks of a file that the caller has claimed.
awaitable<void> clear(std::shared_ptr<MessengerState> state, std::string file);
/// Removes, in the background, the rest of deleted chats, and all blocks that don't belong to anything any
/// more: their message is gone, or their file has been saved in a folder. Call this after each such change;
/// if it is interrupted, it continues after the next start.
void tidy(MessengerState& state);

} // namespace content
} // namespace velmo
