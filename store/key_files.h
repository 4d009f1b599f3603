#pragma once
#include "core/secret.h"
#include "platform/key_wrapper.h"
#include "store/store_error.h"

#include <filesystem>
#include <optional>

/// Files that hold one 32-byte key each, wrapped for the user of this computer. All of this may wait for the
/// user to unlock the keyring: never on the window's thread.
namespace velmo::key_files {

/// None when there is no such file.
std::expected<std::optional<Secret<32>>, StoreError> load(const std::filesystem::path& file,
                                                          KeyWrapper& wrapper);

/// Replaces the file once it is certain that the key can be unwrapped again.
std::expected<void, StoreError> save(const std::filesystem::path& file, const Secret<32>& key,
                                     KeyWrapper& wrapper);

/// The database key of an account without a PIN. A folder without a database gets a new one. Where there is a
/// database, a missing key is an error, and stays one: another key would hide that the account can't be read.
std::expected<Secret<32>, StoreError> account_key(const std::filesystem::path& folder, KeyWrapper& wrapper);

} // namespace velmo::key_files
