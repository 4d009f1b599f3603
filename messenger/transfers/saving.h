#pragma once
#include "messenger/engine/async.h"
#include "messenger/records/file_rows.h"
#include "messenger/transfers/content.h"

#include <memory>
#include <string>

/// Saves received files in a folder. After that, the account's data doesn't keep their content.
namespace velmo {

class MessengerState;

namespace saving {

/// The setting for people without one of their own: "0" means that their files aren't saved.
inline constexpr std::string_view saves_by_default = "save_out";

/// Whether the user wants somebody's files to be saved in a folder.
sqlite::Result<bool> wants_files_from(sqlite::Connection& db, const AccountId& account);

/// Whether a received file should be saved in a folder once it is complete.
sqlite::Result<bool> is_wanted(MessengerState& state, sqlite::Connection& db, const SentFile& sent);

/// Notes that a complete file should be saved, so that this happens even after an interruption.
sqlite::Result<void> mark_wanted(sqlite::Connection& db, const std::string& file);
/// Saves a file for which this was noted. If it can't be saved, it stays in the account's data. The caller
/// must have claimed the file.
awaitable<void> save(std::shared_ptr<MessengerState> state, std::string file);
/// Does the same in the background for a caller who hasn't claimed it.
void begin(MessengerState& state, const std::string& file);
/// Saves files left over from an interruption.
void go_on(MessengerState& state);

/// The content of a file that the user wants. If they have moved or deleted the saved copy, the chat offers
/// to fetch the file again; its place is remembered.
Result<content::Source> find_content(MessengerState& state, const FileRow& file);
/// Whether the missing copy is back, for example because its drive was only unplugged. If so, the file counts
/// as saved again.
bool find_again(MessengerState& state, const SentFile& sent);

} // namespace saving
} // namespace velmo
