#include "app/shell/shell.h"

#include "app/tests/account.h"
#include "messenger/engine/state.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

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

} // namespace velmo
