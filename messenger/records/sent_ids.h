#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// People choose the ids of their own messages and files, and everybody in a group can see them. So somebody
/// could give a message the id of somebody else's, even before that one arrives here, to make it vanish or to
/// take its place in replies. To prevent this, the second message with the same id gets a new id here.
/// Everybody else still knows it by the id that it was sent with.
/// Authors are given as in rows: empty for the user. Everything runs in the caller's transaction.
namespace velmo::sent_ids {

/// Finds a message by its author and the id that it was sent with.
sqlite::Result<std::optional<std::string>> find_message(sqlite::Connection& db, std::string_view id,
                                                        std::string_view author);
/// Finds the message that somebody reacts to, or the poll in which they vote. `author` is the author of that
/// message, if they named one. Returns the id itself if there is no message with this id yet, and nothing if
/// several messages have it and it isn't clear which one is meant.
sqlite::Result<std::optional<std::string>> find_target(sqlite::Connection& db, EnvelopeType type,
                                                       std::string_view conversation, const std::string& id,
                                                       const std::optional<std::string>& author = {});
/// The id by which others know a message.
sqlite::Result<std::string> of_message(sqlite::Connection& db, const std::string& message);

/// Gives a new message another id if its own is already taken here. Call this before anything else refers to
/// the message.
sqlite::Result<void> find_place(sqlite::Connection& db, MessageRow& message);
/// Records the id by which others know a message that was just stored, and whose message it answers.
sqlite::Result<void> add(sqlite::Connection& db, const MessageRow& message, const Envelope& sent,
                         const AccountId& account);

/// The id for a new file: the one that it was sent with, or another one if that is already taken here.
sqlite::Result<std::string> place_for_file(sqlite::Connection& db, const std::string& id);
sqlite::Result<void> add_file(sqlite::Connection& db, std::string_view file, std::string_view id);
/// The id by which others know a file.
sqlite::Result<std::string> of_file(sqlite::Connection& db, const std::string& file);
/// All files that others know by this id.
sqlite::Result<std::vector<std::string>> files(sqlite::Connection& db, std::string_view id);

/// Whether a message was deleted, by its author or here. `account` is the author's.
sqlite::Result<bool> is_deleted(sqlite::Connection& db, std::string_view id, std::string_view account);
/// The id under which to record a deletion. Several people may claim to have deleted the message with this
/// id, but only one of them is its author.
sqlite::Result<std::string> mark_for(sqlite::Connection& db, const std::string& id, std::string_view account);

} // namespace velmo::sent_ids
