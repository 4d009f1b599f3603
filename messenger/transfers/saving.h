#pragma once
#include "messenger/engine/async.h"
#include "messenger/records/files.h"

#include <memory>
#include <string>

/// Received files on their way into a folder. Once a file lies there, the account's data doesn't keep its
/// content.
namespace velmo {

class MessengerState;

namespace saving {

/// The setting for people for whom nothing else is chosen: "0" means that their files aren't saved.
inline constexpr std::string_view saves_by_default = "save_out";

/// Whether the user wants somebody's files in a folder.
sqlite::Result<bool> wants_files_from(sqlite::Connection& db, const AccountId& account);

/// Whether a received file goes into a folder once it is here.
sqlite::Result<bool> is_wanted(MessengerState& state, sqlite::Connection& db, const SentFile& sent);

/// Notes that a complete file is to be saved: no interruption keeps it from getting there.
sqlite::Result<void> note(sqlite::Connection& db, const std::string& file);
/// Saves a file for which that is noted. What can't be saved stays in the account's data. The caller has
/// claimed the file.
awaitable<void> save(std::shared_ptr<MessengerState> state, std::string file);
/// The same in the background, for whoever hasn't claimed it.
void begin(MessengerState& state, const std::string& file);
/// Saves what an interruption left.
void go_on(MessengerState& state);

/// To be called when the saved copy of a file isn't in its place, because the user has moved or deleted it:
/// whoever sent the file may give it again. The place is remembered.
void miss(MessengerState& state, const SentFile& sent);
/// Whether the copy that was missed is back: its drive may only have been unplugged. Then the file counts as
/// saved again.
bool find_again(MessengerState& state, const SentFile& sent);

} // namespace saving
} // namespace velmo
