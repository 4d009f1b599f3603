#pragma once
#include "rtc/video_device.h"

#include <cstdint>

/// The cameras of this PC. All of these functions block, and a broken driver may hang, so never call them on
/// a thread that others wait for.
namespace velmo::rtc {

struct Camera {
    std::string id; ///< stays the same as long as the camera is plugged into the same port
    std::string name;
    bool operator==(const Camera&) const = default;
};

/// One entry for each camera, however many devices it has, including cameras that this user isn't allowed to
/// open.
std::vector<Camera> cameras();

/// The error is meant for users: the camera is in use, was unplugged, and so on.
std::expected<std::unique_ptr<VideoDevice>, std::string> open_camera(const std::string& id);
/// The same texts for the errno of a request to an open camera.
std::string camera_error(int number);

/// A format in which a camera delivers its pictures.
struct CameraFormat {
    std::uint32_t pixels = 0; ///< the pixel format's V4L2 code
    std::uint32_t width = 0;
    std::uint32_t height = 0;
    double fps = 0; ///< 0 if the camera doesn't say
    bool operator==(const CameraFormat&) const = default;

    /// "NV12", "YUYV", "MJPG"
    std::string pixels_name() const;
};

/// In the camera's order.
std::vector<CameraFormat> formats_of(VideoDevice& camera);

/// Puts the format first that is closest to the wanted one, preferring too large over too small, and too fast
/// over too slow.
void sort_by_fitness(std::vector<CameraFormat>& formats, const CameraFormat& wanted);

} // namespace velmo::rtc
