#pragma once
#include "app/model/app_model.h"
#include "app/settings/prefs.h"
#include "core/log_silence.h"
#include "messenger/desktop.h"
#include "store/vault.h"

#include <functional>
#include <optional>

/// Opens and closes accounts. All of this is slow, so it runs as jobs of the locksmith and never on the
/// window's thread.
namespace velmo::opening {

/// What is needed to open an account.
struct Place {
    std::filesystem::path folder;
    std::string server;                               ///< the full WebSocket address
    std::optional<std::filesystem::path> downloads{}; ///< replaces the main account's own choice, if set
    std::shared_ptr<Desktop> desktop{};
};

/// The store's error, or empty if the account's data is damaged. The log says more.
using Failure = std::optional<StoreError>;
struct Opened {
    OpenedAccount account;
    bool has_old_settings = false; ///< settings of older versions were moved into the account
};
using Opening = std::expected<Opened, Failure>;

struct Accounts {
    Opening main;
    std::optional<OpenedAccount> secret{};
    std::shared_ptr<log::Silence> silence{}; ///< keeps the log silent while the secret account is open
};

/// Opens the account of a folder without a PIN, or creates one in an empty folder. `on_key` is called once
/// the keyring has given its key.
Accounts
open(Vault& vault, const Place& place, const Prefs& prefs, const std::function<void()>& on_key = [] {});
/// Opens the accounts that a PIN has unlocked. If the secret account fails to open, the user gets the main
/// one, as if there were no secret account.
Accounts open(const UnlockedKeys& keys, const Place& place, const Prefs& prefs);

/// The folder with the secret account's data.
std::filesystem::path secret_folder(const Place& place);

/// Saves the drafts and closes the account. Its files are free when this returns.
void close(std::unique_ptr<Messenger> messenger, Drafts drafts);

} // namespace velmo::opening
