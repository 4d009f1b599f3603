#pragma once
#include "core/identity.h"
#include "core/records.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// What several parts of the messenger do with messages. Everything runs in the caller's write transaction
/// and tells nobody.
namespace velmo {

namespace messages {

/// Removes a message with its file, reactions, edits, poll and refused copies. The chat's preview is up to
/// the caller.
sqlite::Result<void> remove(sqlite::Connection& db, const MessageRow& message);

/// The chat list's line for a message.
std::string preview(const MessageRow& message, const std::optional<FileRow>& file);

/// Stores the options of a poll. One that was closed before it arrived stays closed, if its author closed it.
sqlite::Result<void> store_poll(sqlite::Connection& db, const MessageRow& message, const PollSpec& poll,
                                std::string_view author);

} // namespace messages

namespace mentions {

/// Without repeats, and no more than a message may have.
std::vector<AccountId> clean(const std::vector<AccountId>& accounts);
/// The form that rows keep; none for an empty list.
std::optional<std::string> to_column(const std::vector<AccountId>& accounts);

} // namespace mentions

/// A new text for a message.
struct Edit {
    std::string id; ///< the edit's own
    std::int64_t ts = 0;
    std::string message;
    std::string conversation;
    std::string author; ///< of the message, as its row has it: empty for the user
    AccountId sender;   ///< of the edit
    std::string text;
    std::vector<AccountId> mentions;
    bool everyone = false;
    std::optional<SignedBytes> record;
};

namespace edits {

/// Applies an edit if it is the newest of its author's and they may make it. One that is signed waits for a
/// message that isn't here yet. False when nothing changed.
sqlite::Result<bool> apply(sqlite::Connection& db, const Edit& edit);

/// Lays the edit that waited for a message over the row that is about to be stored.
sqlite::Result<void> apply_waiting(sqlite::Connection& db, MessageRow& message);

} // namespace edits
} // namespace velmo
