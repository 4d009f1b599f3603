#pragma once
#include "messenger/engine/async.h"
#include "messenger/error.h"
#include "messenger/records/file_rows.h"
#include "messenger/transfers/content.h"
#include "messenger/transfers/new_content.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

/// Copies the content of files that the user sends into the account's data. This goes on after a restart,
/// because the place of each content is noted together with the message.
namespace velmo {

class MessengerState;

namespace sending {

/// Returns a block of a content. The last one is shorter than the others, if necessary empty.
using ReadBlock = std::function<Result<Bytes>(std::uint32_t block)>;
/// Reads a new content. A file stays open until then, so that it can be moved or deleted in the meantime.
/// Where too many are open already, it is opened again: see open_again().
ReadBlock reader_of(MessengerState& state, NewContent content, const FileRow& file);
ReadBlock reader_of(MessengerState& state, content::Source source);

/// Where a content can be found again: in a file on this PC, or in another file of the account.
struct Origin {
    std::filesystem::path path{};
    std::int64_t modified = 0; ///< in nanoseconds; if the file has changed since, it isn't what the user sent
    std::string forwarded{};
};

/// Notes the origin of a new file in the transaction that stores its row.
sqlite::Result<void> add_origin(sqlite::Connection& db, const std::string& file, const Origin& origin);

/// Opens the content of a file that an earlier run didn't finish reading. Fails if it isn't there any more,
/// or if it has changed.
Result<ReadBlock> open_again(MessengerState& state, const FileRow& file);

/// Copies the whole content of a file that the caller has claimed. Returns false if there is nothing to send
/// after all, because the message was deleted.
awaitable<Result<bool>> read_in(std::shared_ptr<MessengerState> state, std::string conversation, FileRow file,
                                ReadBlock read);

} // namespace sending
} // namespace velmo
