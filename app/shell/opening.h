#pragma once
#include "app/model/app_model.h"
#include "app/settings/prefs.h"
#include "core/log_silence.h"
#include "messenger/desktop.h"
#include "store/vault.h"

#include <optional>

/// How accounts are opened and closed. All of this takes its time, and none of it is for the window's thread:
/// it runs as jobs of the locksmith.
namespace velmo::opening {

/// What an account's data is opened with.
struct Place {
    std::filesystem::path folder;
    std::string server;                               ///< the full WebSocket address
    std::optional<std::filesystem::path> downloads{}; ///< for the main account's; none: as it says itself
    std::shared_ptr<Desktop> desktop{};
};

/// Without an error of the store, the account's data is damaged. The log says more.
using Failure = std::optional<StoreError>;
struct Opened {
    OpenedAccount account;
    bool has_old_settings = false; ///< it took over what older versions kept in the settings
};
using Opening = std::expected<Opened, Failure>;

struct Accounts {
    Opening main;
    std::optional<OpenedAccount> secret{};
    std::shared_ptr<log::Silence> silence{}; ///< for as long as the secret account is open
};

/// The account of a folder without a PIN, and a new one in an empty folder.
Accounts open(Vault& vault, const Place& place, const Prefs& prefs);
/// What a PIN has opened. A secret account that doesn't open leaves its user in the main one, as if there
/// were none.
Accounts open(const UnlockedKeys& keys, const Place& place, const Prefs& prefs);

/// Where the secret account has its data.
std::filesystem::path secret_folder(const Place& place);

/// Returns once the account's files are free.
void close(std::unique_ptr<Messenger> messenger, Drafts drafts);

} // namespace velmo::opening
