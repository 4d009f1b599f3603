#include "app/shell/attendance.h"

#include "app/calls/calls.h"
#include "app/tests/open_files.h"
#include "app/tests/test_account.h"
#include "messenger/calls.h"
#include "platform/desktop/tests/fake_system.h"
#include "platform/sound/microphone.h"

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

TEST(Attendance, LocksOnceACallIsOverWhoseUserHasGone) {
    FakeDesktop desktop;
    FakeLogind logind(desktop);
    Account account;
    account.add_chat({.name = "Bob"});
    account.set_pin("135790");
    account.open();
    const Attendance attendance(account.shell(), false);
    account.unlock("135790");
    FakeDesktop::wait_until([&] { return logind.sleep_waits(); });
    auto& messenger = account.app().messenger();
    use_test_tone(440); // replaces the missing microphone
    const auto started = operations::start_call(messenger, "chat-1").wait();
    use_test_tone(0);
    ASSERT_TRUE(started);
    FakeDesktop::wait_until([&] { return account.home().calls()->call() != nullptr; });

    logind.lock_screen(true);
    FakeDesktop::wait_until([&] { return !logind.sleep_waits(); });
    ASSERT_TRUE(account.shell().home()) << "it was locked in a call";
    ASSERT_TRUE(operations::leave_call(messenger).wait());
    FakeDesktop::wait_until([&] { return account.shell().lock_screen() != nullptr; });
}

} // namespace velmo
