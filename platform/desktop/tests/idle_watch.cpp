#include "platform/desktop/idle_watch.h"

#include "platform/desktop/tests/fake_compositor.h"
#include "platform/desktop/tests/fake_desktop.h"

#include <gtest/gtest.h>

namespace velmo {

using namespace std::chrono_literals;

TEST(IdleWatch, IsIdleWhenGnomeSaysSo) {
    FakeDesktop desktop;
    FakeIdleMonitor monitor;
    desktop.offer("org.gnome.Mutter.IdleMonitor", "/org/gnome/Mutter/IdleMonitor/Core", monitor);
    monitor.milliseconds = 600'000;
    const IdleWatch watch(10min, 1ms);
    FakeDesktop::wait_until([&] { return watch.idle(); });
    monitor.milliseconds = 599'999;
    FakeDesktop::wait_until([&] { return !watch.idle(); });
}

TEST(IdleWatch, IsIdleWhenAWaylandCompositorSaysSo) {
    const FakeDesktop desktop;
    FakeCompositor compositor;
    const IdleWatch watch(10min);
    FakeDesktop::wait_until([&] { return compositor.wanted_time() == 600'000U; });
    compositor.tell(true);
    FakeDesktop::wait_until([&] { return watch.idle(); });
    compositor.tell(false);
    FakeDesktop::wait_until([&] { return !watch.idle(); });
}

TEST(IdleWatch, IsIdleWhenTheXServerSaysSo) {
    const FakeDesktop desktop;
    const TestScreen screen;
    const IdleWatch watch(1ms, 1ms);
    FakeDesktop::wait_until([&] { return watch.idle(); });
}

} // namespace velmo
