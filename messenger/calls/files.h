#pragma once
#include "messenger/calls/table.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>

/// Files that people send each other within a call. They lie in a folder of the call until it ends, unless
/// they are moved to where the files of their senders go.
namespace velmo::calls {

/// A folder for what others send, which goes with the last who needs it.
std::shared_ptr<const std::filesystem::path> make_folder(MessengerState& state, const Room& room);
/// Removes what an earlier run of the program left there.
void remove_left_files(MessengerState& state);

/// A file has come whole. It is kept at once if the user wants that for its sender.
void save_if_wanted(MessengerState& state, std::uint64_t serial, const std::string& file);
/// Into the chosen folder, or else where files of its sender go.
awaitable<Result<std::filesystem::path>> save(std::shared_ptr<MessengerState> state, std::string file,
                                              std::optional<std::filesystem::path> chosen);

awaitable<Result<>> send(std::shared_ptr<MessengerState> state, std::filesystem::path path);

} // namespace velmo::calls
