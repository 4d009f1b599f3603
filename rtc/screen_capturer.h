#pragma once
#include <cstdint>
#include <functional>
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

/// What became of the desktop's own dialog, where the user chooses what to share.
enum class DesktopAnswer : std::uint8_t {
    Chosen,
    GivenUp, ///< the user closed it
    Failed,
    Ended, ///< later: what was chosen is gone, or the user told the desktop to stop
};

/// The way to screens on Wayland: starting it opens that dialog. Answers come while GLib's loop turns on the
/// thread that made it.
std::unique_ptr<webrtc::DesktopCapturer> make_asking_capturer(std::function<void(DesktopAnswer)> hear);

/// Who made a window on X11; none when nobody says so.
std::optional<std::uint32_t> owner_of(std::int64_t window);
/// The title of a window on X11. The library reads the older one, which knows few letters.
std::optional<std::string> title_of(std::int64_t window);

} // namespace velmo::rtc
