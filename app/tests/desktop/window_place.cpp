#include "app/shell/window_place.h"

#include "platform/tests/temporary_folder.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QRasterWindow>
#include <QScreen>
#include <gtest/gtest.h>

#include <functional>

namespace velmo {

namespace {

void wait_until(const std::function<bool()>& condition) {
    const QDeadlineTimer deadline(60'000);
    while (!condition() && !deadline.hasExpired())
        QCoreApplication::processEvents(QEventLoop::AllEvents, 20);
    EXPECT_TRUE(condition()) << "waited in vain";
}

/// Waits, because the window manager reports a change in several steps.
void let_things_settle() {
    const QDeadlineTimer deadline(300);
    while (!deadline.hasExpired())
        QCoreApplication::processEvents(QEventLoop::AllEvents, 20);
}

/// One run of the program, reduced to the place of its window.
struct Session {
    explicit Session(const std::filesystem::path& folder) : settings(folder), place(window, settings) {
        window.setVisible(true);
        wait_until([&] { return window.isActive(); });
        let_things_settle();
    }
    ~Session() { window.close(); }

    Settings settings;
    QRasterWindow window;
    WindowPlace place;
};

} // namespace

TEST(WindowPlace, IsTheSameInTheNextRun) {
    const TemporaryFolder folder;
    const QRect area(200, 150, 800, 600);
    {
        Session session(folder.path());
        EXPECT_EQ(session.window.size(), QSize(1000, 680));
        session.window.setGeometry(area);
        wait_until(
            [&] { return session.settings.prefs().window && session.settings.prefs().window->w == 800; });
    }
    {
        Session session(folder.path());
        EXPECT_EQ(session.window.geometry(), area);
        session.window.showMaximized();
        let_things_settle(); // the window then closes before the half-second delay for saving is over
    }
    Session session(folder.path());
    EXPECT_TRUE(session.window.windowStates().testFlag(Qt::WindowMaximized));
    session.window.showNormal();
    wait_until([&] { return session.window.size() == area.size(); });
}

/// The saved window comes from a larger display.
TEST(WindowPlace, LeavesRoomForTheTitleBar) {
    const TemporaryFolder folder;
    Settings(folder.path())
        .change([](Prefs& prefs) { prefs.window = SavedWindow{0, 0, 9000, 9000}; })
        .waitForFinished();
    const Session session(folder.path());
    const auto display = session.window.screen()->geometry();
    EXPECT_GT(session.window.frameMargins().top(), 0);
    EXPECT_EQ(session.window.frameGeometry().top(), display.top());
    EXPECT_EQ(session.window.geometry().bottom(), display.bottom());
}

TEST(WindowPlace, ComesForwardFromBehindAndFromTheTaskbar) {
    const TemporaryFolder folder;
    Session session(folder.path());
    QRasterWindow other;
    other.show();
    wait_until([&] { return other.isActive(); });
    bring_forward(session.window, {});
    wait_until([&] { return session.window.isActive(); });

    session.window.showMinimized();
    wait_until([&] { return !session.window.isActive(); });
    bring_forward(session.window, {});
    wait_until([&] { return session.window.isActive(); });
    EXPECT_FALSE(session.window.windowStates().testFlag(Qt::WindowMinimized));
}

} // namespace velmo
