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

/// Screens and windows that can be shared. On Wayland, programs can't list them: there is a single entry, and
/// sharing it opens the desktop's own dialog. All of these functions take a while.
namespace velmo::rtc {

struct ScreenInfo {
    std::string id;    ///< "screen:NUMBER" or "window:NUMBER"
    std::string title; ///< may be empty for a window
    bool is_window = false;
    std::optional<Picture> picture{};
};

/// All screens, followed by all windows except this program's own. `picture_size` limits the longer side of
/// the pictures; 0: no pictures.
std::vector<ScreenInfo> screens(int picture_size);

/// A picture of one of them; nothing if there is none.
std::optional<Picture> screen_picture(std::string_view id, int longest_side);

/// Whether the desktop asks the user what to share because programs can't list it, as on Wayland.
bool desktop_asks_itself();

/// Shares a screen or window. Errors are meant for users. Returns null if the user cancelled the desktop's
/// dialog.
std::expected<std::unique_ptr<VideoFeed>, std::string> share_screen(LocalVideo& video, const std::string& id,
                                                                    const ScreenQuality& quality,
                                                                    const std::stop_token& stop);

/// The process that a window belongs to; nothing for anything else.
std::optional<std::uint32_t> process_of_window(std::string_view id);

/// Scales a picture down so that its longer side doesn't exceed this size.
Picture shrunk(const Picture& picture, int longest_side);
/// The size in which a screen of the given size is sent. Both dimensions are even.
struct Size {
    int width;
    int height;
    bool operator==(const Size&) const = default;
};
Size sent_size(Size screen, const ScreenQuality& quality);

} // namespace velmo::rtc
