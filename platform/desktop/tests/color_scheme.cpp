#include "platform/desktop/color_scheme.h"

#include "platform/desktop/tests/fake_desktop.h"

#include <gtest/gtest.h>

namespace velmo {

using namespace std::chrono_literals;

TEST(ColorScheme, FollowsTheDesktop) {
    FakeDesktop desktop;
    FakePortal portal;
    portal.scheme = 1;
    desktop.offer("org.freedesktop.portal.Desktop", "/org/freedesktop/portal/desktop", portal);

    ColorScheme colors;
    colors.wait_for_first_answer(5s);
    EXPECT_TRUE(colors.is_dark());

    Q_EMIT portal.SettingChanged("org.gnome.desktop.interface", "color-scheme", QDBusVariant(2U));
    Q_EMIT portal.SettingChanged("org.freedesktop.appearance", "color-scheme", QDBusVariant(2U));
    FakeDesktop::wait_until([&] { return !colors.is_dark(); });
}

TEST(ColorScheme, IsLightAtOnceWithoutADesktop) {
    const FakeDesktop desktop;
    ColorScheme colors;
    const auto start = std::chrono::steady_clock::now();
    colors.wait_for_first_answer(60s);
    EXPECT_LT(std::chrono::steady_clock::now() - start, 10s);
    EXPECT_FALSE(colors.is_dark());
}

} // namespace velmo
