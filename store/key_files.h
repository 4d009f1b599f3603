#pragma once
#include "core/secret.h"
#include "platform/key_wrapper.h"
#include "store/store_error.h"

#include <filesystem>
#include <optional>

/// Files that each hold one 32-byte key, encrypted for the user of this computer. Any of these functions may
/// wait for the user to unlock the keyring, so never call them on the window's thread.
namespace velmo::key_files {

/// Returns nothing if there is no such file.
std::expected<std::optional<Secret<32>>, StoreError> load(const std::filesystem::path& file,
                                                          KeyWrapper& wrapper);

/// Replaces the file, but only once it is certain that the key can be decrypted again.
std::expected<void, StoreError> save(const std::filesystem::path& file, const Secret<32>& key,
                                     KeyWrapper& wrapper);

/// The database key of an account without a PIN. A folder without a database gets a new key. If there is a
/// database, a missing key is an error: creating another one would hide that the account can't be read.
std::expected<Secret<32>, StoreError> account_key(const std::filesystem::path& folder, KeyWrapper& wrapper);

} // namespace velmo::key_files
