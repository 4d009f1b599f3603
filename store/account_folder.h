#pragma once

/// The files in an account's folder.
namespace velmo::account_folder {

inline constexpr auto database = "velmo.db";   ///< with SQLite's "-wal" and "-shm" beside it
inline constexpr auto plain_key = "velmo.key"; ///< key file of the database; only present without a PIN
/// The same key, locked with the PIN; if it is present, there is a lock.
inline constexpr auto main_wrap = "a.wrap";
inline constexpr auto quick_key = "quick.key"; ///< the same key for unlocking without typing the PIN
inline constexpr auto device = "vault.device"; ///< key file of a secret that is mixed into every PIN
inline constexpr auto salt = "vault.salt";     ///< 16 bytes that are mixed into every PIN
inline constexpr auto fails = "vault.fails";   ///< consecutive failed attempts, as one digit
/// An empty file that says that the accounts are being erased; the next start finishes an interrupted
/// erasure.
inline constexpr auto erasing = "vault.erasing";
inline constexpr auto secret_wrap = "b.wrap";    ///< the secret account's key, locked with its own PIN
inline constexpr auto secret_account = "secret"; ///< the secret account's folder
/// A new secret account that isn't in place yet. It becomes the current one once its b.wrap equals the one in
/// the main folder.
inline constexpr auto new_secret_account = "secret.new";

} // namespace velmo::account_folder
