#include "app/shell/account_deletion.h"

#include "app/tests/meeting.h"

namespace velmo {

namespace {

constexpr auto pin = "135790";
constexpr auto secret_pin = "246802";

struct DeletionTest : testing::Test {
    TemporaryFolder folder;
    std::unique_ptr<Server> server = Server::start({.data = folder.path()}).value();
    Account ada{"Ada", server->url()};

    static void wait_until(const std::function<bool()>& condition) {
        EXPECT_TRUE(eventually([&] {
            QCoreApplication::processEvents();
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
            return condition();
        }));
    }
};

} // namespace

TEST_F(DeletionTest, OfTwoAccountsRemembersWhichIsGone) {
    ada.set_pin(pin);
    ada.add_secret_account(secret_pin, pin);
    ada.open();
    ada.unlock(secret_pin);
    auto& main = *ada.shell().main_home()->app();
    auto& secret = *ada.shell().secret_home()->app();
    const auto are_connected = [&] {
        return main.link() == AppModel::Connected && secret.link() == AppModel::Connected;
    };

    AccountDeletion deletion;
    QString reason;
    bool done = false;
    QObject::connect(&deletion, &AccountDeletion::failed, [&](const QString& text) { reason = text; });
    QObject::connect(&deletion, &AccountDeletion::done, [&] { done = true; });
    deletion.begin({&main, &secret}); // the secret account is new, and stays offline until it has a name
    EXPECT_TRUE(reason.contains("nothing was deleted"));
    EXPECT_FALSE(views::is_deleted(main.messenger()));

    operations::set_name(secret.messenger(), "Eve").wait().value();
    secret.messenger().start();
    wait_until(are_connected);
    deletion.begin({&main, &secret});
    ASSERT_TRUE(eventually([&] { return views::is_deleted(main.messenger()); }));
    secret.messenger().stop();
    reason.clear();
    wait_until([&] { return !reason.isEmpty(); });
    EXPECT_TRUE(reason.startsWith("Your public account is deleted on the server")) << reason.toStdString();
    main.messenger().start();
    EXPECT_EQ(main.messenger().link_state(), LinkState::Offline) << "that would bring it back";

    secret.messenger().start();
    wait_until([&] { return secret.link() == AppModel::Connected; });
    deletion.begin({&main, &secret});
    wait_until([&] { return done; });
}

TEST_F(DeletionTest, LeavesNothingAndBeginsAnew) {
    ada.open();
    const auto old = ada.app().account();
    ada.settings().change([](Prefs& prefs) { prefs = {.last_chat = "a", .server_host = "example.org"}; });
    wait_until([&] { return ada.app().link() == AppModel::Connected; });
    ada.shell().locks().deleteAccounts();
    wait_until([&] { return ada.shell().home() && ada.app().account() != old; });
    EXPECT_TRUE(ada.home().onboarding());
    EXPECT_EQ(ada.settings().prefs(), Prefs{.server_host = "example.org"}) << "where the new one was made";
}

TEST_F(DeletionTest, IsFinishedByTheNextStart) {
    ada.write([](sqlite::Connection& db) { return Store::set_meta(db, "deleted", bytes_of("1")); });
    ada.open();
    wait_until([&] { return ada.shell().home() && ada.home().onboarding(); });
}

} // namespace velmo
