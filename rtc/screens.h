#pragma once
#include "rtc/video.h"

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

/// Screens and windows that can be shared. On Wayland no program sees which there are: there is one entry,
/// and sharing it opens the desktop's own dialog. Everything here takes a while.
namespace velmo::rtc {

struct ScreenInfo {
    std::string id;    ///< "screen:NUMBER" or "window:NUMBER"
    std::string title; ///< a window's may be empty
    bool is_window = false;
    std::optional<Picture> picture{};
};

/// All screens, and then all windows but those of this program. A picture has so many pixels on its longer
/// side at most; 0: there are none.
std::vector<ScreenInfo> screens(int picture_size);

/// The same for one of them; none when it gives no picture.
std::optional<Picture> screen_picture(std::string_view id, int longest_side);

/// Whether no program sees which there are, so that the desktop asks the user: on Wayland.
bool desktop_asks_itself();

/// Shares one of them. An error is for people. Null when the user gave up in the desktop's own dialog.
std::expected<std::unique_ptr<VideoFeed>, std::string> share_screen(LocalVideo& video, const std::string& id,
                                                                    const ScreenQuality& quality,
                                                                    const std::stop_token& stop);

/// The process of a window; none for everything else.
std::optional<std::uint32_t> process_of_window(std::string_view id);

/// Makes it smaller, so that its longer side has no more than that many pixels.
Picture shrunk(const Picture& picture, int longest_side);
/// How large a screen of that size goes out. Both sides are even.
struct Size {
    int width;
    int height;
    bool operator==(const Size&) const = default;
};
Size sent_size(Size screen, const ScreenQuality& quality);

} // namespace velmo::rtc
