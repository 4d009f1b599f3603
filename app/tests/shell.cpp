#include "app/shell/shell.h"

#include "app/tests/test_account.h"
#include "messenger/engine/state.h"
#include "messenger/files.h"
#include "messenger/last_chat.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

#include <fstream>

namespace velmo {

TEST(Shell, TellsWhyAnAccountDoesntOpen) {
    const TemporaryFolder folder;
    Settings settings(folder.path());
    Shell shell({{.folder = "/sys/velmo", .server = {}}}, settings, Account::keys());
    std::optional<StoreError> failure;
    QObject::connect(&shell, &Shell::failed, [&](const auto& error) { failure = error; });
    shell.open();
    while (!failure)
        QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents, 20);
    EXPECT_TRUE(failure->read_only()) << failure->text();
    EXPECT_EQ(shell.home(), nullptr);
}

TEST(Shell, SaysThatAKeyringMayWaitForItsUser) {
    const TemporaryFolder folder;
    Settings settings(folder.path());
    const auto keys = std::make_shared<AskingKeys>();
    Shell shell({{.folder = folder.path(), .server = "ws://127.0.0.1:9/ws"}}, settings, keys);
    Stage stage = Stage::of_window("MainWindow", {{"shell", QVariant::fromValue(&shell)}});
    shell.open();
    stage.wait_until([&] { return stage.shows("opening"); });
    stage.expect_accessible();
    stage.picture("opening");
    keys->answered.set_value();
    stage.wait_until([&] { return shell.home() && !stage.shows("opening"); });
}

TEST(Shell, MovesOldSettingsIntoTheAccount) {
    Account account;
    account.open();
    account.settings().change([](Prefs& prefs) {
        prefs.auto_lock = "one-minute";
        prefs.last_call_link = "https://velmo.example/r#secret";
        prefs.last_chat = "d:ada:ben";
        prefs.sidebar = 280;
    });
    account.close();
    account.open();
    auto& store = *account.app().messenger().state().store;
    const auto kept = [&](std::string_view name) {
        const auto value = store.read([&](sqlite::Connection& db) { return Store::get_meta(db, name); });
        return std::string(text_of(value->value_or(Bytes())));
    };
    EXPECT_EQ(kept("lock"), "oneMinute");
    EXPECT_EQ(kept("last_call_link"), "https://velmo.example/r#secret");
    EXPECT_EQ(kept("last_chat"), "d:ada:ben");
    EXPECT_EQ(account.settings().prefs(), Prefs{.sidebar = 280});
}

/// It names both people of a chat that nobody should know of.
TEST(Shell, LeavesTheSecretAccountsLastChatInNoFile) {
    Account account;
    account.set_pin("135790");
    account.add_secret_account("246813", "135790");
    const auto folder = account.folder() / "secret";
    ASSERT_TRUE(prefs::save({.last_chat = "d:ada:ben", .sidebar = 280}, folder));
    account.open();
    account.unlock("246813");
    EXPECT_EQ(views::last_chat(account.app().messenger()), "d:ada:ben");
    account.close(); // until then, the file may still be written
    EXPECT_EQ(prefs::load(folder).last_chat, std::nullopt);
    EXPECT_EQ(prefs::load(folder).sidebar, 280);
}

TEST(Shell, TakesOverTheFolderForReceivedFilesUnlessThisStartHasItsOwn) {
    for (const bool has_own : {false, true}) {
        const TemporaryFolder folder;
        const auto keys = Account::keys();
        Vault vault(folder.path(), *keys);
        opening::Place place{.folder = folder.path(), .server = {}};
        if (has_own)
            place.downloads = folder.path();
        const auto accounts = opening::open(vault, place, Prefs{.downloads = "/srv/files"});
        ASSERT_TRUE(accounts.main);
        const auto kept = views::downloads_folder(*accounts.main->account.messenger);
        EXPECT_EQ(kept == "/srv/files", !has_own) << kept;
    }
}

TEST(Shell, LeavesNothingBehindThatWasPackedToBeSent) {
    Account account;
    const auto pack = [&](const std::filesystem::path& owner) {
        std::filesystem::create_directories(account.folder() / owner / "archives");
        std::ofstream(account.folder() / owner / "archives" / "Letters.zip") << "not encrypted";
    };
    const auto is_clean = [&] {
        return !std::filesystem::exists(account.folder() / "archives") &&
               !std::filesystem::exists(account.folder() / "secret" / "archives");
    };
    pack("");
    pack("secret");
    account.open();
    EXPECT_TRUE(is_clean()) << "velmo may have been killed";
    pack("");
    account.close();
    EXPECT_TRUE(is_clean());
}

} // namespace velmo
