#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "store/rows.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The ids of messages and files come from those who sent them, and everybody in a group sees those of the
/// others. So somebody may give their message the id of another one's, also before that one is here: to make
/// it vanish, or to stand in its place under its answers. Here, the second one gets an id of its own.
/// Everybody else still knows it by the one that it was sent with.
///
/// Authors are named as rows name them: empty for the user. Everything runs in the caller's transaction.
namespace velmo::sent_ids {

/// Somebody's message, by the id that they sent it with.
sqlite::Result<std::optional<std::string>> find_message(sqlite::Connection& db, std::string_view id,
                                                        std::string_view author);
/// What others mean by that id in a chat: of several messages, the one that was here first. The id itself
/// when none is here.
sqlite::Result<std::string> message_in(sqlite::Connection& db, std::string_view conversation,
                                       const std::string& id);
/// How others know a message.
sqlite::Result<std::string> of_message(sqlite::Connection& db, const std::string& message);

/// Finds a place for a message that isn't here yet, and changes its id if another one has it. To be called
/// before anything else refers to it.
sqlite::Result<void> find_place(sqlite::Connection& db, MessageRow& message);
/// Notes how others know a message that was just stored, and whose message it answers.
sqlite::Result<void> note(sqlite::Connection& db, const MessageRow& message, const Envelope& sent,
                          const AccountId& account);

/// The same for files.
sqlite::Result<std::string> place_for_file(sqlite::Connection& db, const std::string& id);
sqlite::Result<void> note_file(sqlite::Connection& db, std::string_view file, std::string_view id);
/// How others know a file.
sqlite::Result<std::string> of_file(sqlite::Connection& db, const std::string& file);
/// All files that others know by that id.
sqlite::Result<std::vector<std::string>> files(sqlite::Connection& db, std::string_view id);

/// Whether a message was deleted by its author, or here. The author is named by their account.
sqlite::Result<bool> is_deleted(sqlite::Connection& db, std::string_view id, std::string_view account);
/// The id for the mark of that: several people may have marks for one id, and only one is the author.
sqlite::Result<std::string> mark_for(sqlite::Connection& db, const std::string& id, std::string_view account);

} // namespace velmo::sent_ids
