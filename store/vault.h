#pragma once
#include "platform/key_wrapper.h"
#include "store/pin_keys.h"
#include "store/store.h"

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace velmo {

struct PinError {
    enum class Problem {
        BadFormat,    ///< a PIN is six digits
        Wrong,        ///< it opens nothing
        OtherAccount, ///< it is the PIN of the folder's other account
        NotSet,       ///< the secret account needs a PIN on the main one first
        NoPin,        ///< there is no lock to open
        Damaged,      ///< a file of the lock is missing or isn't what it should be: no PIN can open it
        Store,        ///< a file, the keyring or the database failed: see `store`
    };

    PinError(Problem problem) : problem(problem) {}
    template <std::convertible_to<StoreError> Reason>
    PinError(Reason reason) : problem(Problem::Store), store(std::move(reason)) {}

    Problem problem;
    std::optional<StoreError> store;
    /// After a wrong PIN on the lock screen: how many in a row, and how long the next one must wait.
    unsigned fails = 0;
    std::chrono::seconds wait{0};

    std::string text() const; ///< one line for the log
};

template <class T> using PinResult = std::expected<T, PinError>;

/// What a PIN opened.
struct UnlockedKeys {
    Secret<32> main;                    ///< of the main account's database
    std::optional<Secret<32>> secret{}; ///< of the secret account's, when the PIN was that account's
};

/// The keys of the account in a folder, with or without a PIN before them.
///
/// Without a PIN the database key lies in a key file, wrapped for the user of this computer. With one it is
/// kept only behind the PIN. Whatever fails or is interrupted, one of the two opens the account.
///
/// One call at a time on a folder. Deriving keys is slow on purpose, files and the keyring take their time,
/// and the user may be asked to unlock the keyring: only has_pin(), has_quick_unlock(),
/// has_secret_account(), fails() and wait_after() are for the window's thread.
class Vault {
public:
    /// Only tests pass another number of rounds.
    Vault(std::filesystem::path folder, KeyWrapper& wrapper, unsigned rounds = pin_rounds);

    /// Opens the account, or makes a new one in an empty folder. StoreError::Locked when it has a PIN.
    std::expected<std::unique_ptr<Store>, StoreError> open_account();

    bool has_pin() const;
    /// Whether the main account also opens without typing the PIN.
    bool has_quick_unlock() const;
    bool has_secret_account() const;

    // The lock screen.

    /// Opens whichever account the PIN belongs to. A wrong PIN is counted, on disk, before the answer; the
    /// tenth in a row erases the secret account. No store of the secret account may be open.
    PinResult<UnlockedKeys> unlock_with_pin(std::string_view pin);
    /// Only after the desktop has confirmed that this is the user.
    PinResult<UnlockedKeys> unlock_with_quick_key();
    /// Wrong PINs in a row, through restarts.
    unsigned fails() const;
    /// How long to wait after so many. A lock screen starts with the whole wait, so that no restart and no
    /// change of the clock shortens it.
    static std::chrono::seconds wait_after(unsigned fails);

    // The settings. A wrong PIN is told here, not counted.

    /// The main account's key.
    PinResult<Secret<32>> unlock(std::string_view pin);
    /// Sets the first PIN, or replaces the current one.
    PinResult<void> set_pin(std::optional<std::string_view> current, std::string_view pin);
    /// Erases the secret account too. No store of it may be open.
    PinResult<void> remove_pin(std::string_view pin);
    PinResult<void> turn_on_quick_unlock(std::string_view pin);
    PinResult<void> turn_off_quick_unlock();
    /// Makes a new, empty secret account behind a PIN of its own. No store of an earlier one may be open.
    PinResult<void> set_secret_pin(std::string_view secret_pin, std::string_view pin);

    /// Erases both accounts with all their keys. Their stores must be closed: one that closes later would
    /// delete files of the account that comes next.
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
