#include "app/shell/window_life.h"

#include "app/ui/window.h"
#include "platform/desktop/tests/fake_desktop.h"

#include <QQmlEngine>
#include <QRasterWindow>
#include <QThread>
#include <gtest/gtest.h>

#include <future>

namespace velmo {

namespace {

/// A desktop panel with or without a tray. It answers on its own thread, because Qt blocks while it waits for
/// the answer.
struct Panel {
    explicit Panel(bool shown) {
        tray.shown = shown;
        tray.moveToThread(&thread);
        std::promise<void> ready;
        QObject::connect(&thread, &QThread::started, &tray, [&] {
            services.registerObject("/StatusNotifierWatcher", &tray,
                                    QDBusConnection::ExportAllSlots | QDBusConnection::ExportAllProperties);
            services.registerService("org.kde.StatusNotifierWatcher");
            ready.set_value();
        });
        thread.start();
        ready.get_future().wait();
    }
    ~Panel() {
        services.unregisterService("org.kde.StatusNotifierWatcher");
        services.unregisterObject("/StatusNotifierWatcher");
        thread.quit();
        thread.wait();
    }
    QThread thread;
    FakeTray tray;
    QDBusConnection services = QDBusConnection::connectToBus(QDBusConnection::SessionBus, "services");
};

struct WindowLifeTest : testing::Test {
    TemporaryFolder folder;
    Settings settings{folder.path()};
    QQmlEngine engine;
    QRasterWindow window;
    std::optional<Tray> tray;
    std::optional<WindowLife> life;

    void begin(bool background) {
        tray.emplace(engine, false);
        life.emplace(window, *tray, settings, false);
        life->begin(background);
        FakeDesktop::wait_until([&] { return tray->there().has_value(); });
    }
    bool is_minimised() const {
        return window.isVisible() && window.windowStates().testFlag(Qt::WindowMinimized);
    }
};

} // namespace

TEST_F(WindowLifeTest, GoesIntoTheTrayAndComesBack) {
    std::optional<Panel> panel(std::in_place, true);
    begin(true);
    EXPECT_FALSE(window.isVisible());
    FakeDesktop::wait_until([&] { return panel->tray.icons == 1; });

    life->come_forward({});
    FakeDesktop::wait_until([&] { return window.isActive(); });
    window.close();
    EXPECT_FALSE(window.isVisible());

    panel.reset();
    FakeDesktop::wait_until([&] { return is_minimised(); });
    EXPECT_FALSE(life->hides_on_close());
    life->come_forward({});
    FakeDesktop::wait_until([&] { return window.isActive(); });
}

TEST_F(WindowLifeTest, MovesIntoATrayThatAppearsLaterUnlessTheWindowIsUsed) {
    begin(true);
    FakeDesktop::wait_until([&] { return is_minimised(); });
    std::optional<Panel> panel(std::in_place, true);
    FakeDesktop::wait_until([&] { return !window.isVisible(); });

    panel.reset(); // the panel restarts
    FakeDesktop::wait_until([&] { return is_minimised(); });
    window.showNormal();
    FakeDesktop::wait_until([&] { return window.isActive(); });
    panel.emplace(true);
    FakeDesktop::wait_until([&] { return life->hides_on_close(); });
    EXPECT_TRUE(window.isVisible());
}

TEST_F(WindowLifeTest, StaysInReachWithoutATray) {
    const Panel panel(false);
    begin(true);
    FakeDesktop::wait_until([&] { return is_minimised(); });
    EXPECT_FALSE(life->hides_on_close());
    EXPECT_TRUE(life->close());
}

TEST_F(WindowLifeTest, EndsWithItsWindowWhenTheUserWantsThat) {
    const Panel panel(true);
    settings.change([](Prefs& prefs) { prefs.quit_on_close = true; });
    begin(false);
    FakeDesktop::wait_until([&] { return window.isActive(); });
    EXPECT_TRUE(life->close());
    EXPECT_TRUE(window.isVisible());
}

TEST_F(WindowLifeTest, ComesBackForACallWhileTheUserWritesElsewhere) {
    const Panel panel(true);
    begin(true);
    QRasterWindow other;
    other.show();
    FakeDesktop::wait_until([&] { return other.isActive(); });
    life->come_back();
    FakeDesktop::wait_until([&] { return window.isExposed(); });
    EXPECT_TRUE(other.isActive());
    life->come_forward({});
    FakeDesktop::wait_until([&] { return window.isActive(); });
}

TEST_F(WindowLifeTest, ComesBackForACallAlsoWhenItWasMinimised) {
    const Panel panel(true);
    begin(false);
    FakeDesktop::wait_until([&] { return window.isActive(); });
    QRasterWindow other;
    other.show();
    FakeDesktop::wait_until([&] { return other.isActive(); });
    window.showMinimized();
    FakeDesktop::wait_until([&] { return !window.isExposed(); });
    window.close();
    EXPECT_FALSE(window.isVisible());
    life->come_back();
    FakeDesktop::wait_until([&] { return window.isExposed(); });
    EXPECT_FALSE(is_minimised());
}

TEST_F(WindowLifeTest, ComesBackForACallThatComesWithTheTray) {
    begin(true);
    FakeDesktop::wait_until([&] { return is_minimised(); });
    const Panel panel(true);
    FakeDesktop::wait_until([&] { return !window.isVisible(); });
    life->come_back();
    FakeDesktop::wait_until([&] { return window.isExposed(); });
    EXPECT_FALSE(is_minimised());
}

} // namespace velmo
