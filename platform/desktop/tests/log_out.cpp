#include "platform/desktop/log_out.h"

#include "platform/desktop/tests/fake_desktop.h"

#include <QTimer>
#include <gtest/gtest.h>

namespace velmo {

TEST(LogOut, IsAgreedToAndNoticed) {
    FakeDesktop desktop;
    FakeSessionManager manager;
    FakeSessionClient client;
    desktop.offer("org.gnome.SessionManager", "/org/gnome/SessionManager", manager);
    desktop.offer("org.gnome.SessionManager", "/org/gnome/SessionManager/Client1", client);
    const LogOut log_out;
    int begun = 0;
    QObject::connect(&log_out, &LogOut::begun, &log_out, [&] { ++begun; });

    // Nothing tells when the program has begun to listen, so it is asked several times.
    QTimer asking;
    QObject::connect(&asking, &QTimer::timeout, &client, [&] { Q_EMIT client.QueryEndSession(0); });
    asking.start(std::chrono::milliseconds(50));
    FakeDesktop::wait_until([&] { return client.agrees; });
    asking.stop();
    EXPECT_EQ(begun, 0);
    Q_EMIT client.EndSession(0);
    FakeDesktop::wait_until([&] { return begun == 1; });
}

} // namespace velmo
