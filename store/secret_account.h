#pragma once
#include "core/secret.h"
#include "store/store_error.h"

#include <filesystem>
#include <optional>

/// The second account inside an account's folder. Its database holds the main account's key, so that its PIN
/// opens both.
namespace velmo::secret_account {

/// Finishes an interrupted replacement, or undoes it if the new account hadn't become the current one.
FileResult<void> settle(const std::filesystem::path& folder);

/// Creates a new, empty secret account that replaces the previous one, which stays intact until the new one
/// is known to work. No store of the previous account may be open.
std::expected<void, StoreError> replace(const std::filesystem::path& folder, const Secret<32>& main_key,
                                        const Secret<32>& pin_key);

/// The main account's key as stored in the secret account; nothing if its database or the key is missing.
std::expected<std::optional<Secret<32>>, StoreError> main_key(const std::filesystem::path& folder,
                                                              const Secret<32>& database_key);

/// Erases the secret account. No store of it may be open.
FileResult<void> remove(const std::filesystem::path& folder);

} // namespace velmo::secret_account
