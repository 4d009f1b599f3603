#pragma once

/// What an account's folder holds.
namespace velmo::account_folder {

inline constexpr auto database = "velmo.db";   ///< with SQLite's "-wal" and "-shm" beside it
inline constexpr auto plain_key = "velmo.key"; ///< key file of the database; only without a PIN
inline constexpr auto main_wrap = "a.wrap";    ///< the same key behind the PIN; where it is, there is a lock
inline constexpr auto quick_key = "quick.key"; ///< the same key for unlocking without typing the PIN
inline constexpr auto device = "vault.device"; ///< key file of a secret that every PIN is mixed with
inline constexpr auto salt = "vault.salt";     ///< 16 bytes that every PIN is mixed with
inline constexpr auto fails = "vault.fails";   ///< failed tries in a row, as one digit
/// The accounts are being erased. Empty; what an interrupted erasure left behind goes at the next start.
inline constexpr auto erasing = "vault.erasing";
inline constexpr auto secret_wrap = "b.wrap";    ///< the secret account's key behind its own PIN
inline constexpr auto secret_account = "secret"; ///< the secret account's folder
/// A secret account that isn't in its place yet. It counts once its own b.wrap is the one of the main folder.
inline constexpr auto new_secret_account = "secret.new";

} // namespace velmo::account_folder
