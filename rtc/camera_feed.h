#pragma once
#include "rtc/video.h"

#include <expected>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace velmo::rtc {

/// Shows what a camera sees, in 640 x 480 if it can. Without an id, or when that one isn't there, it is the
/// first one. Waits until the camera has begun, up to 10 seconds. An error is for people.
std::expected<std::unique_ptr<VideoFeed>, std::string>
start_camera(LocalVideo& video, const std::optional<std::string>& id, const std::stop_token& stop);

} // namespace velmo::rtc
