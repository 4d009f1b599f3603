#include "platform/desktop/away_watch.h"

#include "platform/desktop/tests/fake_system.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(AwayWatch, TellsOfLockAndSleepTogether) {
    FakeDesktop desktop;
    FakeLogind logind(desktop);
    AwayWatch watch;
    std::string told;
    QObject::connect(&watch, &AwayWatch::changed, &watch,
                     [&](bool away) { told += away ? "away " : "back "; });
    FakeDesktop::wait_until([&] { return logind.sleep_waits(); });

    logind.lock_screen(true);
    logind.sleep(true);
    logind.sleep(false);
    logind.lock_screen(false);
    FakeDesktop::wait_until([&] { return told == "away back "; });
    logind.sleep(true);
    FakeDesktop::wait_until([&] { return watch.away(); });
    EXPECT_EQ(told, "away back away ");
    EXPECT_EQ(logind.asked.front(), "sleep delay");
}

TEST(AwayWatch, HoldsUpSleepUntilEverythingIsPutAway) {
    FakeDesktop desktop;
    FakeLogind logind(desktop);
    AwayWatch watch;
    FakeDesktop::wait_until([&] { return logind.sleep_waits(); });
    for (int night = 0; night < 2; ++night) {
        logind.sleep(true);
        FakeDesktop::wait_until([&] { return watch.away(); });
        EXPECT_TRUE(logind.sleep_waits());
        watch.let_sleep();
        FakeDesktop::wait_until([&] { return !logind.sleep_waits(); });
        logind.sleep(false);
        FakeDesktop::wait_until([&] { return logind.sleep_waits(); });
    }
}

TEST(AwayWatch, KnowsAScreenThatIsLockedAlready) {
    FakeDesktop desktop;
    FakeLogind logind(desktop);
    logind.lock_screen(true);
    const AwayWatch watch;
    FakeDesktop::wait_until([&] { return watch.away(); });
}

} // namespace velmo
