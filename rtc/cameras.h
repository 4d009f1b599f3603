#pragma once
#include "rtc/video_device.h"

#include <cstdint>

/// The cameras of this PC. All of this blocks, and a broken driver may hang: never on a thread that others
/// wait for.
namespace velmo::rtc {

struct Camera {
    std::string id; ///< stays the same while it is plugged in at the same place
    std::string name;
    bool operator==(const Camera&) const = default;
};

/// One for each camera, however many devices it has; also those that this user may not open.
std::vector<Camera> cameras();

/// The error is for people: somebody else uses it, it was unplugged, and so on.
std::expected<std::unique_ptr<VideoDevice>, std::string> open_camera(const std::string& id);
/// The same words for what a request to an open camera gave.
std::string camera_error(int number);

/// One way in which a camera gives its pictures.
struct CameraFormat {
    std::uint32_t pixels = 0; ///< as V4L2 names it
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    double fps = 0; ///< 0 when the camera doesn't tell
    bool operator==(const CameraFormat&) const = default;

    /// "NV12", "YUYV", "MJPG"
    std::string pixels_name() const;
};

/// As the camera lists them.
std::vector<CameraFormat> formats_of(VideoDevice& camera);

/// The format that comes closest to what is wanted is the first one: rather too large than too small, and
/// rather too fast than too slow.
void sort_by_fitness(std::vector<CameraFormat>& formats, const CameraFormat& wanted);

} // namespace velmo::rtc
