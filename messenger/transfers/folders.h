#pragma once
#include "core/identity.h"
#include "messenger/engine/async.h"
#include "messenger/error.h"

#include <filesystem>
#include <memory>
#include <string>

/// The folders for received files: one for the account inside the user's downloads, and in it one for each
/// person. They are named after the current names: if a name has changed, its folder is renamed before the
/// next file is saved there.
namespace velmo {

class MessengerState;

namespace folders {

/// The folder chosen by the user, otherwise their downloads folder.
std::filesystem::path downloads(MessengerState& state);
/// An empty path removes the choice.
Result<> choose_downloads(MessengerState& state, const std::filesystem::path& folder);

/// The intended name of the account's folder.
std::string name_of_account(MessengerState& state);
/// The account's folder with its current name. It may not exist.
awaitable<Result<std::filesystem::path>> of_account(std::shared_ptr<MessengerState> state);
/// The folder for somebody's files, created if necessary. Only one caller at a time may use these two
/// functions, holding Transfers::saving.
awaitable<Result<std::filesystem::path>> of_person(std::shared_ptr<MessengerState> state, AccountId account);

/// Updates the paths of saved files after their folder was renamed. Must run first when the messenger starts,
/// since an interruption may have left some behind.
awaitable<void> finish_move(std::shared_ptr<MessengerState> state);

} // namespace folders
} // namespace velmo
