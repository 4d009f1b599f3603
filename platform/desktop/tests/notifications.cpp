#include "platform/desktop/notifications.h"

#include "platform/desktop/tests/fake_desktop.h"

#include <gmock/gmock.h>

namespace velmo {

using testing::ElementsAre;

namespace {

constexpr auto service = "org.freedesktop.Notifications";
constexpr auto path = "/org/freedesktop/Notifications";

/// The signals received from the desktop, each as one text.
struct Returns {
    explicit Returns(Notifications& notifications) {
        QObject::connect(&notifications, &Notifications::activated, &notifications,
                         [this](const QString& tag, const QString& action, const QString& token) {
                             log.push_back(qPrintable(QString("%1 '%2' %3").arg(tag, action, token)));
                         });
        QObject::connect(&notifications, &Notifications::not_shown, &notifications,
                         [this](const QString& tag) { log.push_back(qPrintable(tag + " not shown")); });
        QObject::connect(&notifications, &Notifications::closed, &notifications,
                         [this](const QString& tag) { log.push_back(qPrintable(tag + " closed")); });
    }
    std::vector<std::string> log;
};

} // namespace

TEST(Notifications, ShowPlainTextsAndBringClicksBack) {
    FakeDesktop desktop;
    FakeNotifier notifier;
    notifier.abilities << "body-markup";
    desktop.offer(service, path, notifier);
    Notifications notifications;
    const Returns returns(notifications);

    notifications.show({"chat|1", "Ann <3", "<img src=x> & more"});
    FakeDesktop::wait_until([&] { return notifier.log.size() == 1; });
    EXPECT_FALSE(notifier.is_urgent);
    notifications.show({"call|7", "Bob", "calls", {{"accept", "Accept"}}, true});
    FakeDesktop::wait_until([&] { return notifier.log.size() == 2; });
    EXPECT_TRUE(notifier.is_urgent);
    EXPECT_EQ(notifier.icon, "velmo");
    EXPECT_EQ(notifier.log[0], "1: Ann <3, &lt;img src=x&gt; &amp; more [default Open]");
    EXPECT_EQ(notifier.log[1], "2: Bob, calls [default Open accept Accept]");
    EXPECT_TRUE(notifier.is_silent);

    Q_EMIT notifier.ActionInvoked(3, "default"); // belongs to another program
    Q_EMIT notifier.ActivationToken(1, "token");
    Q_EMIT notifier.ActionInvoked(1, "default");
    Q_EMIT notifier.ActionInvoked(2, "accept");
    Q_EMIT notifier.NotificationClosed(1, 1);
    FakeDesktop::wait_until([&] { return returns.log.size() == 3; });
    EXPECT_THAT(returns.log, ElementsAre("chat|1 '' token", "call|7 'accept' ", "chat|1 closed"));
}

TEST(Notifications, AreReplacedAndRemovedByTheirTag) {
    FakeDesktop desktop;
    FakeNotifier notifier;
    desktop.offer(service, path, notifier);
    Notifications notifications;

    notifier.before_answer = [&](const QString& title) {
        if (title == "B") {
            notifications.remove("b");
            notifications.remove("c");
        }
    };
    notifications.show({"a", "A", "one"});
    notifications.show({"a", "A", "two"});
    notifications.show({"b", "B", "<i>"});
    notifications.show({"c", "C", "never seen"});
    FakeDesktop::wait_until([&] { return notifier.log.size() == 4; });
    EXPECT_THAT(notifier.log, ElementsAre("1: A, one [default Open]", "1: A, two [default Open]",
                                          "2: B, <i> [default Open]", "close 2"));
}

TEST(Notifications, AreRemovedWhenTheProgramEnds) {
    FakeDesktop desktop;
    FakeNotifier notifier;
    desktop.offer(service, path, notifier);
    {
        Notifications notifications;
        notifications.show({"a", "A", ""});
        notifications.show({"b", "B", ""});
        FakeDesktop::wait_until([&] { return notifier.log.size() == 2; });
    }
    FakeDesktop::wait_until([&] { return std::ranges::count(notifier.log, "close 1") == 1; });
}

TEST(Notifications, SayWhenNobodyShowsThemAndForgetAServiceThatWent) {
    FakeDesktop desktop;
    Notifications notifications;
    const Returns returns(notifications);
    notifications.show({"a", "A", ""});
    FakeDesktop::wait_until([&] { return !returns.log.empty(); });

    FakeNotifier notifier;
    desktop.offer(service, path, notifier);
    notifications.show({"b", "B", ""});
    FakeDesktop::wait_until([&] { return notifier.log.size() == 1; });
    desktop.withdraw(service, path);
    desktop.offer(service, path, notifier);
    notifier.last_id = 0;
    Q_EMIT notifier.ActionInvoked(1, "default"); // the first notification of another program
    notifications.show({"c", "C", ""});
    FakeDesktop::wait_until([&] { return notifier.log.size() == 2; });
    EXPECT_THAT(returns.log, ElementsAre("a not shown"));
}

} // namespace velmo
