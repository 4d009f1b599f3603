#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

/// What several parts of the messenger do with messages. Everything runs in the caller's write transaction
/// and tells nobody.
namespace velmo {

namespace messages {

/// Removes a message with its file, reactions, edits, poll and refused copies. The chat's preview is up to
/// the caller, and so is content::tidy() after the commit: what the file holds can be large.
sqlite::Result<void> remove(sqlite::Connection& db, const MessageRow& message);

/// Of a message, wherever it is shown in one line or in a notification.
inline constexpr std::size_t longest_preview = 120;
/// The chat list's line for a message.
std::string preview(const MessageRow& message, const std::optional<FileRow>& file);

/// The text of somebody's message or poll, as everybody stores it who gets it. Its time and state are up to
/// the caller. The author is named as rows do: empty for the user.
sqlite::Result<MessageRow> written(sqlite::Connection& db, const AccountId& own, std::string_view author,
                                   const Envelope& envelope, const std::optional<PollSpec>& poll);

/// What somebody deletes for everybody.
struct Deletion {
    std::vector<std::string> messages; ///< those of others stay
    std::int64_t ts = 0;
    AccountId account;                       ///< who deletes
    std::string author;                      ///< the same as rows name them: empty for the user
    std::optional<std::string> conversation; ///< as the deletion names it
    std::optional<SignedBytes> record;
};
/// Removes the messages, and leaves marks so that they don't come back. In groups also for those that haven't
/// come yet. Gives the chats that changed.
sqlite::Result<std::set<std::string>> take_back(sqlite::Connection& db, Deletion deletion);

/// Stores the options of a poll. One that was closed before it arrived stays closed, if its author closed it.
sqlite::Result<void> store_poll(sqlite::Connection& db, const MessageRow& message, const PollSpec& poll,
                                std::string_view author);

} // namespace messages

namespace mentions {

/// Without repeats, and no more than a message may have.
std::vector<AccountId> clean(const std::vector<AccountId>& accounts);
/// The form that rows keep; none for an empty list.
std::optional<std::string> to_column(const std::vector<AccountId>& accounts);
std::vector<AccountId> from_column(std::string_view column);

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
