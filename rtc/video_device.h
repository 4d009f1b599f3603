#pragma once
#include <expected>
#include <memory>
#include <string>
#include <vector>

namespace velmo::rtc {

/// A video device of the kernel (V4L2) that is open. It gives no pictures unless it is told to.
class VideoDevice {
public:
    virtual ~VideoDevice() = default;

    /// Makes one of the kernel's requests, VIDIOC_... Gives errno, or 0 when it succeeded.
    virtual int ask(unsigned long request, void* argument) = 0;
    /// For waiting and for mapping its memory.
    virtual int descriptor() const = 0;
};

/// What the kernel tells of a video device without opening it.
struct VideoNode {
    std::string path;     ///< /dev/video0
    std::string name;     ///< may be empty
    std::string hardware; ///< the same for all devices of one camera, also after the next start; may be empty
    int index = 0;        ///< among those
};

/// The kernel's video devices.
class VideoDevices {
public:
    virtual ~VideoDevices() = default;

    /// In the order of their numbers.
    virtual std::vector<VideoNode> nodes() = 0;
    /// The error is errno. A broken driver may hang here.
    virtual std::expected<std::unique_ptr<VideoDevice>, int> open(const std::string& path) = 0;
};

VideoDevices& video_devices();
/// For tests: these take the place of the PC's own, until it is told null.
void pretend_video_devices(VideoDevices* devices);

} // namespace velmo::rtc
