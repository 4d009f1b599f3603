#include "app/shell/shell.h"

#include "app/tests/account.h"
#include "messenger/engine/state.h"
#include "messenger/files.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

#include <future>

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
    struct AskingKeys : KeyWrapper {
        KeyResult<Bytes> wrap(const Secret<32>& key, std::string_view label) override {
            answered.get_future().wait();
            return open->wrap(key, label);
        }
        KeyResult<Secret<32>> unwrap(ByteView wrapped, std::string_view label) override {
            return open->unwrap(wrapped, label);
        }
        std::promise<void> answered;
        std::shared_ptr<KeyWrapper> open = Account::keys();
    };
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
    EXPECT_EQ(account.settings().prefs(), Prefs{.sidebar = 280});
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

} // namespace velmo
