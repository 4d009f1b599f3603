#pragma once
#include "rtc/video.h"

#include <expected>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace velmo::rtc {

/// Shows the pictures of a camera, in 640 x 480 if possible. Uses the first camera if no id is given or the
/// device isn't there. Waits until the camera has started, at most 10 seconds. Errors are meant for users.
std::expected<std::unique_ptr<VideoFeed>, std::string>
start_camera(LocalVideo& video, const std::optional<std::string>& id, const std::stop_token& stop);

} // namespace velmo::rtc
