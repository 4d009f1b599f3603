#include "core/log.h"
#include "core/try.h"
#include "rtc/cameras.h"
#include "rtc/screens.h"
#include "selftest/checks.h"
#include "selftest/own_thread.h"
#include "selftest/screen_portal.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <cmath>
#include <set>
#include <tuple>

namespace velmo::selftest {
namespace {

Finding list_formats(const std::string& id) {
    const auto camera = TRY(rtc::open_camera(id));
    const auto formats = rtc::formats_of(*camera);
    if (formats.empty())
        return "no formats";
    // The format with the largest picture and, among those, the highest rate.
    const auto& best = *std::ranges::max_element(formats, {}, [](const rtc::CameraFormat& format) {
        return std::tuple(std::uint64_t{format.width} * format.height, std::lround(format.fps * 100));
    });
    std::set<std::string> names;
    for (const auto& format : formats)
        names.insert(format.pixels_name());
    return fmt::format("{} formats, up to {}×{} at {:.0f} fps ({}), no stream", formats.size(), best.width,
                       best.height, best.fps, fmt::join(names, ", "));
}

Finding look_at_a_screen() {
    if (rtc::desktop_asks_itself())
        return ask_screen_portal();
    const auto sources = rtc::screens(0);
    const auto windows = std::ranges::count(sources, true, &rtc::ScreenInfo::is_window);
    const auto screens = std::ssize(sources) - windows;
    if (screens == 0)
        return std::unexpected(fmt::format("no screens ({} windows)", windows));
    constexpr int longest_side = 320;
    const Stopwatch watch;
    const auto picture = rtc::screen_picture(sources.front().id, longest_side); // screens come first
    log::debug("velmo_rtc::selfcheck", "selftest: a screen's picture in {:.1f}ms", watch.ms());
    if (!picture)
        return std::unexpected(fmt::format("{} screens, {} windows; no picture came", screens, windows));
    return fmt::format("{} screens, {} windows; a picture of the first: {}×{}", screens, windows,
                       picture->width, picture->height);
}

} // namespace

void check_cameras(CheckList& checks) {
    std::vector<rtc::Camera> cameras;
    checks.time("cameras", [&]() -> Finding {
        using List = std::expected<std::vector<rtc::Camera>, std::string>;
        cameras = TRY(on_own_thread(5s, [] { return List(rtc::cameras()); }));
        return fmt::format("{} (V4L2)", cameras.size());
    });
    constexpr std::size_t most = 3;
    for (std::size_t i = 0; i < std::min(cameras.size(), most); ++i)
        checks.time(fmt::format("camera {}", i + 1),
                    [&] { return on_own_thread(5s, [id = cameras[i].id] { return list_formats(id); }); });
}

void check_screen(CheckList& checks) {
    checks.time("screen sharing", [] { return on_own_thread(5s, look_at_a_screen); });
}

} // namespace velmo::selftest
