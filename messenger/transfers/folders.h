#pragma once
#include "core/identity.h"
#include "messenger/engine/async.h"
#include "messenger/error.h"

#include <filesystem>
#include <memory>
#include <string>

/// Where received files go: into a folder for the account, inside the user's downloads, and in that into one
/// for each person. Both are named as people are called now: when a name has changed, its folder is renamed
/// before the next file goes there.
namespace velmo {

class MessengerState;

namespace folders {

/// The user's choice, or their folder for downloads.
std::filesystem::path downloads(MessengerState& state);
/// An empty path takes the choice back.
Result<> choose_downloads(MessengerState& state, const std::filesystem::path& folder);

/// What the account's folder there should be called.
std::string name_of_account(MessengerState& state);
/// The account's folder there, with its present name. It may be missing.
awaitable<Result<std::filesystem::path>> of_account(std::shared_ptr<MessengerState> state);
/// The folder for somebody's files, made when it is missing. Both functions are for one caller at a time, who
/// holds Transfers::saving.
awaitable<Result<std::filesystem::path>> of_person(std::shared_ptr<MessengerState> state, AccountId account);

/// Lets saved files be found in a folder that was renamed. Comes first when the messenger begins: an
/// interruption may have left some behind.
awaitable<void> finish_move(std::shared_ptr<MessengerState> state);

} // namespace folders
} // namespace velmo
