#include "app/calls/calls.h"
#include "app/shell/window_place.h"
#include "app/tests/test_account.h"
#include "app/ui/window.h"
#include "messenger/calls/table.h"
#include "messenger/engine/state.h"
#include "platform/desktop/tests/fake_desktop.h"

#include <QQmlEngine>
#include <QQuickWindow>
#include <QRasterWindow>
#include <gtest/gtest.h>

namespace velmo {

struct NotificationTest : testing::Test {
    FakeNotifier notifier;
    Account account;

    void SetUp() override {
        auto services = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "services");
        ASSERT_TRUE(
            services.registerObject("/org/freedesktop/Notifications", &notifier,
                                    QDBusConnection::ExportAllSlots | QDBusConnection::ExportAllSignals));
        ASSERT_TRUE(services.registerService("org.freedesktop.Notifications"));
    }
};

TEST_F(NotificationTest, ComesFromBehindAnotherWindowAndAClickOpensItsChat) {
    const auto chat = account.add_chat({.name = "Bob", .unread = 1});
    account.set_pin("135790");
    account.add_secret_account("246802", "135790");
    account.open();
    account.unlock("246802"); // shows the secret account
    QQmlEngine engine;
    const auto window = open_window(engine, "MainWindow", {{"shell", QVariant::fromValue(&account.shell())}});
    QObject::connect(&account.shell(), &Shell::wanted, window->get(),
                     [&](const QByteArray& token) { bring_forward(**window, token); });
    const auto wait_until = &FakeDesktop::wait_until;
    wait_until([&] { return account.home().watched(); });
    QRasterWindow other;
    other.show();
    wait_until([&] { return !account.home().watched(); });

    events::MessageArrived message{};
    message.open = chat;
    message.message = "m1";
    message.title = "Bob";
    message.body = "Hello";
    Home& main_home = *account.shell().main_home();
    main_home.app()->messenger().state().emit(message);
    wait_until([&] { return !notifier.log.empty(); });
    ASSERT_FALSE(notifier.log.empty());
    EXPECT_EQ(notifier.log[0], "1: Bob, Hello [default Open]");
    Q_EMIT notifier.ActionInvoked(1, "default");
    wait_until([&] { return main_home.watched(); });
    EXPECT_EQ(main_home.visible_chat().toStdString(), chat);
}

TEST_F(NotificationTest, OfACallGoesOnceTheUserIsInIt) {
    account.add_chat({.name = "Family", .kind = ChatKind::Group});
    account.open();
    account.app().messenger().state().calls->with([](calls::Table& table) {
        table.ringing = calls::Offer{
            .id = "call-1", .conversation = "chat-1", .caller = "person-1", .room = Room::generate(false)};
    });
    Q_EMIT account.app().happened(events::CallOffered{"call-1", "chat-1", "person-1", false, 0});
    FakeDesktop::wait_until([&] { return !notifier.log.empty(); });
    Call call;
    call.id = "call-1";
    account.home().calls()->show(std::optional(call)); // joined from the group's chat
    FakeDesktop::wait_until([&] { return notifier.log.size() > 1; });
    ASSERT_FALSE(notifier.log.empty());
    EXPECT_EQ(notifier.log.back(), "close 1");
}

} // namespace velmo
