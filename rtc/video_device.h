#pragma once
#include <expected>
#include <memory>
#include <string>
#include <vector>

namespace velmo::rtc {

/// An open video device of the kernel (V4L2). It delivers no pictures until it is told to.
class VideoDevice {
public:
    virtual ~VideoDevice() = default;

    /// Makes a kernel request, VIDIOC_... Returns errno, or 0 on success.
    virtual int ask(unsigned long request, void* argument) = 0;
    /// For waiting and for mapping its memory.
    virtual int descriptor() const = 0;
};

/// What the kernel says about a video device without opening it.
struct VideoNode {
    std::string path;     ///< /dev/video0
    std::string name;     ///< may be empty
    std::string hardware; ///< the same for all devices of a camera, even after a restart; may be empty
    int index = 0;        ///< among the devices of the same hardware
};

/// The kernel's video devices.
class VideoDevices {
public:
    virtual ~VideoDevices() = default;

    /// Sorted by their numbers.
    virtual std::vector<VideoNode> nodes() = 0;
    /// The error is errno. A broken driver may hang here.
    virtual std::expected<std::unique_ptr<VideoDevice>, int> open(const std::string& path) = 0;
};

VideoDevices& video_devices();
/// For tests: replaces the PC's own devices until called with null.
void pretend_video_devices(VideoDevices* devices);

} // namespace velmo::rtc
