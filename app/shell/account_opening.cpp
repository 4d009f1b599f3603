/*
 * Opens accounts from their databases and closes them again. `open_store` does the common part in
 * a fixed order: old settings go into the store, the messenger takes the store over, and the
 * drafts are taken out for the caller. `close` puts the drafts back before it closes the
 * messenger. The main account opens through the vault or with unlocked keys; the secret one needs
 * its own key.
 */
#include "app/shell/account_opening.h"

#include "app/settings/takeover.h"
#include "core/log.h"
#include "store/account_folder.h"

namespace velmo::opening {
namespace {

constexpr auto component = "velmo::shell";

Opening open_store(std::expected<std::unique_ptr<Store>, StoreError> store, const Place& place, Prefs prefs,
                   Messenger::Profile profile) {
    const char* account = profile == Messenger::Profile::Secret ? "secret account" : "account";
    if (!store) {
        log::error(component, "can't open the {}: {}", account, store.error().text());
        return std::unexpected(store.error());
    }
    // A folder set by `place` takes precedence, so the old one isn't moved into the account.
    if (place.downloads)
        prefs.downloads.reset();
    // Must come before the messenger opens, which takes the store away. The result is also true if
    // there were no old settings to move.
    const bool has_old_settings = prefs::move_into_account(prefs, **store);
    auto messenger = Messenger::open(std::move(*store), place.server, profile, place.desktop);
    if (!messenger) {
        log::error(component, "can't open the {}: {}", account, messenger.error().message());
        // No store error exists at this point, so the caller gets an empty one; the log has the
        // reason.
        return std::unexpected(std::nullopt);
    }
    // Waits for the drafts. If they can't be read, the account still opens, with none.
    auto drafts = operations::take_drafts(**messenger).wait();
    return Opened{{std::move(*messenger), std::move(drafts).value_or(Drafts())}, has_old_settings};
}

/// Fails if the database doesn't exist: opening it would create an empty one, and hide that the account is
/// lost.
std::expected<std::unique_ptr<Store>, StoreError> open_existing(const std::filesystem::path& database,
                                                                const Secret<32>& key) {
    // A failure of the check itself is passed on as it is, and only a clear "no" becomes ENOENT.
    if (!TRY(files::exists(database)))
        return std::unexpected(FileError{"find", database, ENOENT});
    return Store::open(database, key);
}

} // namespace

Accounts open(Vault& vault, const Place& place, const Prefs& prefs, const std::function<void()>& on_key) {
    return {open_store(vault.open_account(on_key), place, prefs, Messenger::Profile::Main)};
}

Accounts open(const UnlockedKeys& keys, const Place& place, const Prefs& prefs) {
    Accounts accounts{open_store(open_existing(place.folder / account_folder::database, keys.main), place,
                                 prefs, Messenger::Profile::Main)};
    // The secret account is tried only once the main one is open.
    if (accounts.main && keys.secret) {
        // Only the last chat is taken from the secret folder's preferences. The other fields stay
        // empty, so the main account's settings don't get into the secret one.
        auto secret = open_store(open_existing(secret_folder(place) / account_folder::database, *keys.secret),
                                 place, {.last_chat = prefs::load(secret_folder(place)).last_chat},
                                 Messenger::Profile::Secret);
        // If the secret account fails to open, the main one is still returned, and `open_store`
        // has logged the error.
        if (secret) {
            accounts.secret = std::move(secret->account);
            accounts.silence = std::make_shared<log::Silence>();
        }
    }
    return accounts;
}

std::filesystem::path secret_folder(const Place& place) {
    return place.folder / account_folder::secret_account;
}

void close(std::unique_ptr<Messenger> messenger, Drafts drafts) {
    // Waits until the drafts are stored, because the messenger is given away below. If that fails,
    // it is closed all the same.
    if (const auto kept = operations::keep_drafts(*messenger, std::move(drafts)).wait(); !kept)
        log::warn(component, "the drafts are lost: {}", kept.error().message());
    Messenger::close(std::move(messenger));
}

} // namespace velmo::opening
