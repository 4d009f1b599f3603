#include "platform/desktop/sleep_block.h"

#include "platform/desktop/tests/fake_system.h"

#include <gtest/gtest.h>

namespace velmo {

TEST(SleepBlock, KeepsThePcAwakeAsLongAsItIsOn) {
    FakeDesktop desktop;
    const FakeLogind logind(desktop);
    SleepBlock block;
    for (int time = 0; time < 2; ++time) {
        block.set(true);
        FakeDesktop::wait_until([&] { return logind.sleep_waits(); });
        block.set(false);
        FakeDesktop::wait_until([&] { return !logind.sleep_waits(); });
    }
    // When the answer comes, nobody needs it any more.
    block.set(true);
    block.set(false);
    FakeDesktop::wait_until([&] { return logind.asked.size() == 3 && !logind.sleep_waits(); });
    EXPECT_EQ(logind.asked.back(), "sleep block");
}

} // namespace velmo
