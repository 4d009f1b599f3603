#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// Functions about messages that several parts of the messenger share. They run in the caller's write
/// transaction and tell nobody.
namespace velmo {

namespace messages {

/// Removes a message with its file, reactions, edits, poll and rejected copies. The caller must update the
/// chat's preview, and call content::tidy() after the commit, because the content of the file can be large.
sqlite::Result<void> remove(sqlite::Connection& db, const MessageRow& message);

/// For a message that is shown on one line or in a notification.
inline constexpr std::size_t longest_preview = 120;
/// The line in the chat list for a message.
std::string preview(const MessageRow& message, const std::optional<FileRow>& file);

/// The row for a message that somebody wrote. It is the same on every recipient's PC. The caller sets its
/// time and state. The author is given as in rows: empty for the user.
sqlite::Result<MessageRow> written(sqlite::Connection& db, const AccountId& own, std::string_view author,
                                   const Envelope& envelope, const std::optional<PollSpec>& poll);

/// A deletion for everyone.
struct Deletion {
    std::vector<std::string> messages; ///< messages by others aren't deleted
    std::int64_t ts = 0;
    AccountId account;                       ///< the person who deletes them
    std::string author;                      ///< the same person as in rows: empty for the user
    std::optional<std::string> conversation; ///< as stated in the deletion
    std::optional<SignedBytes> record;
};
/// Removes the messages and leaves marks so that they don't come back; in groups, also for messages that
/// haven't arrived yet. Returns the chats that changed.
sqlite::Result<std::set<std::string>> take_back(sqlite::Connection& db, Deletion deletion);

/// Stores the options of a poll. If its author closed it before it arrived, it stays closed.
sqlite::Result<void> store_poll(sqlite::Connection& db, const MessageRow& message, const PollSpec& poll,
                                std::string_view author);

} // namespace messages

namespace mentions {

/// Removes repetitions, and limits the number to what a message may have.
std::vector<AccountId> clean(const std::vector<AccountId>& accounts);
/// The form stored in rows; nothing for an empty list.
std::optional<std::string> to_column(const std::vector<AccountId>& accounts);
std::vector<AccountId> from_column(std::string_view column);

} // namespace mentions

/// A new text for a message.
struct Edit {
    std::string id; ///< the id of the edit itself
    std::int64_t ts = 0;
    std::string message;
    std::string conversation;
    std::string author; ///< of the message as stored in its row: empty for the user
    AccountId sender;   ///< the author of the edit
    std::string text;
    std::vector<AccountId> mentions;
    bool everyone = false;
    std::optional<SignedBytes> record;
};

namespace edits {

/// Applies an edit if it is its author's newest and they are allowed to make it. A signed edit waits if its
/// message hasn't arrived yet. Returns false if nothing changed.
sqlite::Result<bool> apply(sqlite::Connection& db, const Edit& edit);

/// Applies an edit that has been waiting to the message's row, which is about to be stored.
sqlite::Result<void> apply_waiting(sqlite::Connection& db, MessageRow& message);

} // namespace edits
} // namespace velmo
