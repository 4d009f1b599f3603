#include "app/shell/attendance.h"

#include "app/tests/account.h"
#include "app/tests/open_files.h"
#include "platform/desktop/tests/fake_system.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(Attendance, PutsEverythingAwayBeforeThePcSleeps) {
    FakeDesktop desktop;
    FakeLogind logind(desktop);
    Account account;
    account.set_pin("135790");
    account.open();
    const Attendance attendance(account.shell(), false);
    bool greeted = false;
    QObject::connect(&attendance, &Attendance::greeting, [&] { greeted = true; });
    const auto clear_up = [] { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); };
    for (int night = 0; night < 2; ++night) {
        account.unlock("135790");
        FakeDesktop::wait_until([&] { return logind.sleep_waits(); });
        logind.sleep(true);
        FakeDesktop::wait_until([&] { return account.shell().lock_screen() != nullptr; });
        clear_up();
        FakeDesktop::wait_until([&] { return !logind.sleep_waits(); });
        EXPECT_TRUE(open_files(account.folder()).empty());
        EXPECT_FALSE(greeted);
        logind.sleep(false);
        FakeDesktop::wait_until([&] { return greeted; });
        greeted = false;
    }
}

TEST(Attendance, LocksAnAccountThatOpensWhileItsUserGoes) {
    FakeDesktop desktop;
    FakeLogind logind(desktop);
    Account account;
    account.set_pin("135790");
    account.open();
    const Attendance attendance(account.shell(), false);
    FakeDesktop::wait_until([&] { return logind.sleep_waits(); });
    account.shell().lock_screen()->type("135790");
    logind.lock_screen(true);
    FakeDesktop::wait_until([&] { return !logind.sleep_waits(); });
    FakeDesktop::wait_until(
        [&] { return account.shell().lock_screen() && account.shell().lock_screen()->is_ready(); });
    EXPECT_FALSE(account.shell().home());
}

} // namespace velmo
