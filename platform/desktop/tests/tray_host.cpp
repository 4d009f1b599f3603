#include "platform/desktop/tray_host.h"

#include "platform/desktop/tests/fake_desktop.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(TrayHost, IsThereWhileAPanelShowsTrayIcons) {
    constexpr auto service = "org.kde.StatusNotifierWatcher";
    constexpr auto path = "/StatusNotifierWatcher";
    FakeDesktop desktop;
    const TrayHost host;
    bool answered = false;
    QObject::connect(&host, &TrayHost::answered, &host, [&] { answered = true; });
    FakeDesktop::wait_until([&] { return answered; });
    EXPECT_FALSE(host.there());

    FakeTray tray;
    desktop.offer(service, path, tray); // as on GNOME: something counts the icons, but nothing shows them
    tray.shown = true;
    Q_EMIT tray.StatusNotifierHostRegistered();
    FakeDesktop::wait_until([&] { return host.there(); });
    desktop.withdraw(service, path);
    FakeDesktop::wait_until([&] { return !host.there(); });
}

} // namespace velmo
