#pragma once
#include "platform/key_wrapper.h"
#include "store/pin_keys.h"
#include "store/store.h"

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace velmo {

struct PinError {
    enum class Problem {
        BadFormat,    ///< a PIN is six digits
        Wrong,        ///< it opens nothing
        OtherAccount, ///< it is the PIN of the folder's other account
        NotSet,       ///< the secret account requires a PIN on the main one first
        NoPin,        ///< there is no lock to open
        Damaged,      ///< a file of the lock is missing or invalid: no PIN can open it
        Store,        ///< a file, the keyring or the database failed: see `store`
    };

    PinError(Problem problem) : problem(problem) {}
    template <std::convertible_to<StoreError> Reason>
    PinError(Reason reason) : problem(Problem::Store), store(std::move(reason)) {}

    Problem problem;
    std::optional<StoreError> store;
    /// After a wrong PIN on the lock screen: how many in a row, and how long to wait before the next attempt.
    unsigned fails = 0;
    std::chrono::seconds wait{0};

    std::string text() const; ///< one line for the log
};

template <class T> using PinResult = std::expected<T, PinError>;

/// The keys that a PIN opened.
struct UnlockedKeys {
    Secret<32> main;                    ///< of the main account's database
    std::optional<Secret<32>> secret{}; ///< of the secret account's database, if it was that account's PIN
};

/// The keys of the accounts in a folder, with or without a PIN.
///
/// Without a PIN, the database key is in a key file, encrypted for the user of this computer. With a PIN, it
/// exists only behind the PIN. Whatever fails or is interrupted, one of the two always opens the account.
///
/// Make one call at a time for each folder. Deriving keys is deliberately slow, files and the keyring take
/// time, and the user may have to unlock the keyring: only has_pin(), has_quick_unlock(),
/// has_secret_account(), fails() and wait_after() are fast enough for the window's thread.
class Vault {
public:
    /// Only tests pass a different number of rounds.
    Vault(std::filesystem::path folder, KeyWrapper& wrapper, unsigned rounds = pin_rounds);

    /// Opens the account, or creates one in an empty folder. Fails with StoreError::Locked if it has a PIN.
    /// Calls `on_key` as soon as the key is known, and nothing waits for the user any more.
    std::expected<std::unique_ptr<Store>, StoreError> open_account(const std::function<void()>& on_key = [] {
    });

    bool has_pin() const;
    /// Whether the main account can also be opened without typing the PIN.
    bool has_quick_unlock() const;
    bool has_secret_account() const;

    // For the lock screen.

    /// Opens the account that the PIN belongs to. A wrong PIN is counted on disk before this returns; the
    /// tenth in a row erases the secret account. No store of the secret account may be open.
    PinResult<UnlockedKeys> unlock_with_pin(std::string_view pin);
    /// Only call this after the desktop has confirmed the user's identity.
    PinResult<UnlockedKeys> unlock_with_quick_key();
    /// Consecutive wrong PINs, including those before a restart.
    unsigned fails() const;
    /// How long to wait after so many wrong PINs. The lock screen always starts with the full wait, so that
    /// neither a restart nor changing the clock shortens it.
    static std::chrono::seconds wait_after(unsigned fails);

    // For the settings. Here, wrong PINs are reported but not counted.

    /// The main account's key.
    PinResult<Secret<32>> unlock(std::string_view pin);
    /// Sets the first PIN or replaces the current one.
    PinResult<void> set_pin(std::optional<std::string_view> current, std::string_view pin);
    /// Also erases the secret account, of which no store may be open.
    PinResult<void> remove_pin(std::string_view pin);
    PinResult<void> turn_on_quick_unlock(std::string_view pin);
    PinResult<void> turn_off_quick_unlock();
    /// Creates a new, empty secret account with its own PIN. No store of an earlier one may be open.
    PinResult<void> set_secret_pin(std::string_view secret_pin, std::string_view pin);

    /// Erases both accounts and all their keys. Their stores must be closed: a store that closes later would
    /// delete files of the next account.
    std::expected<void, StoreError> wipe();

private:
    std::filesystem::path file(const char* name) const { return m_folder / name; }
    PinResult<PinKeys> pin_keys(std::string_view pin);
    PinResult<UnlockedKeys> open_secret_account(const Secret<32>& key);
    PinError count_failure();
    FileResult<void> set_fails(unsigned count);
    PinResult<void> remove_unlocked_copies(const Secret<32>& key);
    void remove_what_a_lock_left();

    std::filesystem::path m_folder;
    KeyWrapper* m_wrapper;
    unsigned m_rounds;
};

} // namespace velmo
