#pragma once
#include <cstdint>
#include <memory>
#include <modules/desktop_capture/desktop_capturer.h>
#include <optional>
#include <string>
#include <string_view>

/// WebRTC's way to screens and windows. A capturer is used by the thread that made it.
namespace velmo::rtc {

/// A screen or window as its id names it.
struct ScreenName {
    bool is_window;
    std::int64_t number;

    static std::optional<ScreenName> read(std::string_view id);
    std::string text() const;
};

/// None when this desktop has no way to them.
std::unique_ptr<webrtc::DesktopCapturer> make_capturer(bool for_windows);
/// The same, ready to capture one of them, with the pointer in the picture. None when that one is gone.
std::unique_ptr<webrtc::DesktopCapturer> make_capturer(const ScreenName& name);

/// Who made a window on X11; none when nobody says so.
std::optional<std::uint32_t> owner_of(std::int64_t window);

} // namespace velmo::rtc
