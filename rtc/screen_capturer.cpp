#include "rtc/screen_capturer.h"

#include "rtc/screens.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <memory>
#include <modules/desktop_capture/desktop_and_cursor_composer.h>
#include <modules/desktop_capture/desktop_capture_options.h>
#include <rtc_base/logging.h>

// Last: these define words that everybody uses.
#include <X11/Xatom.h>
#include <X11/Xlib.h>

namespace velmo::rtc {
namespace {

/// Windows close while they are looked at. To the library of X11 that is a reason to end the program.
void survive_closed_windows() {
    static const auto former = XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });
    std::ignore = former;
}

webrtc::DesktopCaptureOptions options() {
    survive_closed_windows();
    ::rtc::LogMessage::LogToDebug(::rtc::LS_NONE); // else it writes to standard error
    auto options = webrtc::DesktopCaptureOptions::CreateDefault();
    options.set_allow_pipewire(true);
    return options;
}

constexpr std::string_view screen_word = "screen:", window_word = "window:";

} // namespace

std::optional<ScreenName> ScreenName::read(std::string_view id) {
    const bool is_window = id.starts_with(window_word);
    if (!is_window && !id.starts_with(screen_word))
        return std::nullopt;
    id.remove_prefix(screen_word.size());
    ScreenName name{is_window, 0};
    const auto [end, error] = std::from_chars(id.data(), id.data() + id.size(), name.number);
    if (error != std::errc() || end != id.data() + id.size() || name.number < 0)
        return std::nullopt;
    return name;
}

std::string ScreenName::text() const {
    return fmt::format("{}{}", is_window ? window_word : screen_word, number);
}

bool desktop_asks_itself() { return webrtc::DesktopCapturer::IsRunningUnderWayland(); }

std::unique_ptr<webrtc::DesktopCapturer> make_capturer(bool for_windows) {
    return for_windows ? webrtc::DesktopCapturer::CreateWindowCapturer(options())
                       : webrtc::DesktopCapturer::CreateScreenCapturer(options());
}

std::unique_ptr<webrtc::DesktopCapturer> make_capturer(const ScreenName& name) {
    const auto chosen = options();
    auto capturer = name.is_window ? webrtc::DesktopCapturer::CreateWindowCapturer(chosen)
                                   : webrtc::DesktopCapturer::CreateScreenCapturer(chosen);
    if (!capturer || desktop_asks_itself())
        return capturer;
    webrtc::DesktopCapturer::SourceList sources;
    const auto is_chosen = [&](const auto& source) { return source.id == name.number; };
    if (!capturer->GetSourceList(&sources) || std::ranges::none_of(sources, is_chosen) ||
        !capturer->SelectSource(name.number))
        return nullptr;
    return std::make_unique<webrtc::DesktopAndCursorComposer>(std::move(capturer), chosen);
}

std::optional<std::uint32_t> owner_of(std::int64_t window) {
    survive_closed_windows();
    const std::unique_ptr<Display, decltype(&XCloseDisplay)> display(XOpenDisplay(nullptr), XCloseDisplay);
    if (!display)
        return std::nullopt;
    Atom type = 0;
    int format = 0;
    unsigned long count = 0, rest = 0; // NOLINT: as the library has it
    unsigned char* value = nullptr;
    const int result = XGetWindowProperty(display.get(), static_cast<Window>(window),
                                          XInternAtom(display.get(), "_NET_WM_PID", False), 0, 1, False,
                                          XA_CARDINAL, &type, &format, &count, &rest, &value);
    const std::unique_ptr<unsigned char, decltype(&XFree)> owned(value, XFree);
    if (result != Success || !value || count != 1 || format != 32)
        return std::nullopt;
    return static_cast<std::uint32_t>(*reinterpret_cast<unsigned long*>(value)); // NOLINT: the same
}

} // namespace velmo::rtc
