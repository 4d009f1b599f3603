#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <modules/desktop_capture/desktop_capturer.h>
#include <optional>
#include <string>
#include <string_view>

/// Captures screens and windows with WebRTC. A capturer must be used on the thread that created it.
namespace velmo::rtc {

/// The parsed id of a screen or window.
struct ScreenName {
    bool is_window;
    std::int64_t number;

    static std::optional<ScreenName> read(std::string_view id);
    std::string text() const;
};

/// Returns null if this desktop doesn't allow it.
std::unique_ptr<webrtc::DesktopCapturer> make_capturer(bool for_windows);
/// Returns a capturer for one screen or window that includes the pointer; null if it no longer exists.
std::unique_ptr<webrtc::DesktopCapturer> make_capturer(const ScreenName& name);

/// The outcome of the desktop's own dialog, in which the user chooses what to share.
enum class DesktopAnswer : std::uint8_t {
    Chosen,
    GivenUp, ///< the user cancelled it
    Failed,
    Ended, ///< later: what was chosen is gone, or the user stopped sharing from the desktop
};

/// For Wayland: starting this capturer opens the desktop's dialog. The outcome is reported while GLib's event
/// loop runs on the thread that created the capturer.
std::unique_ptr<webrtc::DesktopCapturer> make_asking_capturer(std::function<void(DesktopAnswer)> hear);

/// The process that owns an X11 window; nothing if that is unknown.
std::optional<std::uint32_t> owner_of(std::int64_t window);
/// The title of a window on X11. The library reads the older one, which knows few letters.
std::optional<std::string> title_of(std::int64_t window);

} // namespace velmo::rtc
