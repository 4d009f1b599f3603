/*
 * Keeps the measured account and the process environment in a folder beside the executable. A new
 * account is filled, extended by the caller's function and then given its settings file; that file
 * marks it as finished, so later runs skip the work. The environment has to be set first, because
 * the key that opens the account is kept in the folder it names.
 */
#include "app/bench/bench_account.h"

#include "app/settings/prefs.h"
#include "core/ids.h"
#include "messenger/engine/own_identity.h"
#include "messenger/samples/sample_account.h"
#include "messenger/samples/sample_group.h"
#include "store/vault.h"

#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>

namespace velmo::bench {

namespace fs = std::filesystem;

namespace {

fs::path home() { return fs::read_symlink("/proc/self/exe").parent_path() / "bench"; }

} // namespace

fs::path account_folder() { return home() / "account"; }

void use_folder_of_its_own() {
    for (const char* variable :
         {"HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_STATE_HOME", "XDG_CACHE_HOME"})
        ::setenv(variable, home().c_str(), 1);
    // Without a keyring, the key is stored in that folder.
    ::setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
}

void make_account_once(const fs::path& folder, std::string_view title, const samples::AccountSize& size,
                       const std::function<void(Store& store, const std::string& chat)>& add_more) {
    // An interrupted run leaves a folder without this file, which is then removed and filled anew.
    if (fs::exists(folder / "desktop.json")) // written last
        return;
    fmt::print("{}; this happens once.\n", title);
    std::fflush(stdout);
    fs::remove_all(folder);
    fs::create_directories(folder);
    const auto keys = desktop_key_wrapper();
    const auto store = Vault(folder, *keys).open_account().value();
    samples::fill_account(*store, size).value();
    const auto own = open_identity(*store).value();
    // The id follows from the two accounts, so the chat needn't be looked up in the store.
    const auto chat = direct_conversation_id(own.account(), samples::contact(0).account());
    add_more(*store, chat);
    // Has to stay the last step: once the file is there, the steps above don't run again.
    prefs::save({.last_chat = chat}, folder).value();
}

void make_account() {
    make_account_once(account_folder(), "Making an account with 100,000 messages", {},
                      [](Store& store, const std::string&) {
                          samples::add_group(store, {.messages = 5000, .changes = 2000}).value();
                      });
}

} // namespace velmo::bench
