#pragma once
#include "core/secret.h"
#include "store/store_error.h"

#include <filesystem>
#include <optional>

/// The second account inside an account's folder. Its database holds the main account's key, so that its PIN
/// opens both.
namespace velmo::secret_account {

/// Finishes a replacement that was interrupted, or clears it away when it hadn't come to its moment of
/// change.
FileResult<void> settle(const std::filesystem::path& folder);

/// Makes a new, empty secret account and puts it in the place of an earlier one, which stays whole until the
/// new one is known to work. No store of the earlier one may be open.
std::expected<void, StoreError> replace(const std::filesystem::path& folder, const Secret<32>& main_key,
                                        const Secret<32>& pin_key);

/// The main account's key, as the secret account knows it; none when its database or the key isn't there.
std::expected<std::optional<Secret<32>>, StoreError> main_key(const std::filesystem::path& folder,
                                                              const Secret<32>& database_key);

/// Erases it. No store of it may be open.
FileResult<void> remove(const std::filesystem::path& folder);

} // namespace velmo::secret_account
