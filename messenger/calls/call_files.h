#pragma once
#include "messenger/calls/table.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

/// Files that people send each other within a call. They are stored in a folder that belongs to the call and
/// is deleted with it, unless they are moved to the usual place for files from their sender.
namespace velmo::calls {

/// Creates the folder for received files, which is deleted along with its last user.
std::shared_ptr<const std::filesystem::path> make_folder(MessengerState& state, const Room& room);
/// Deletes what an earlier run of the program left behind.
void remove_left_files(MessengerState& state);

/// Call this when a file is complete. Saves it at once if the user wants that for its sender.
void save_if_wanted(MessengerState& state, std::uint64_t serial, const std::string& file);
/// Saves a file in the given folder; otherwise where files from this sender usually go.
awaitable<Result<std::filesystem::path>> save(std::shared_ptr<MessengerState> state, std::string file,
                                              std::optional<std::filesystem::path> chosen);

awaitable<Result<>> send(std::shared_ptr<MessengerState> state, std::filesystem::path path);

} // namespace velmo::calls
