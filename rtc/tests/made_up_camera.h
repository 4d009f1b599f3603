#pragma once
#include "rtc/cameras.h"

#include <algorithm>
#include <cerrno>
#include <linux/videodev2.h>

namespace velmo::rtc {

/// Simulates cameras on a PC without any, for as long as this object exists.
class MadeUpCameras final : public VideoDevices {
public:
    struct Device {
        VideoNode node;
        std::vector<CameraFormat> formats{};
        int refusal = 0; ///< the errno returned when a camera is opened
        bool gives_pictures = true;
    };

    explicit MadeUpCameras(std::vector<Device> devices) : m_devices(std::move(devices)) {
        pretend_video_devices(this);
    }
    ~MadeUpCameras() override { pretend_video_devices(nullptr); }

    std::vector<Device>& devices() { return m_devices; }

    std::vector<VideoNode> nodes() override {
        std::vector<VideoNode> nodes;
        nodes.reserve(m_devices.size());
        for (const auto& device : m_devices)
            nodes.push_back(device.node);
        return nodes;
    }
    std::expected<std::unique_ptr<VideoDevice>, int> open(const std::string& path) override {
        for (const auto& device : m_devices)
            if (device.node.path == path && device.refusal == 0)
                return std::make_unique<Opened>(device);
            else if (device.node.path == path)
                return std::unexpected(device.refusal);
        return std::unexpected(ENOENT);
    }

private:
    class Opened final : public VideoDevice {
    public:
        explicit Opened(Device device) : m_device(std::move(device)) {}

        int ask(unsigned long request, void* argument) override {
            switch (request) {
            case VIDIOC_QUERYCAP: {
                auto& about = *static_cast<v4l2_capability*>(argument);
                about.capabilities = V4L2_CAP_DEVICE_CAPS | V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
                about.device_caps = V4L2_CAP_STREAMING | (m_device.gives_pictures ? V4L2_CAP_VIDEO_CAPTURE
                                                                                  : V4L2_CAP_META_CAPTURE);
                return 0;
            }
            case VIDIOC_ENUM_FMT: {
                auto& entry = *static_cast<v4l2_fmtdesc*>(argument);
                return answer(entry, kinds(), [&](std::uint32_t pixels) { entry.pixelformat = pixels; });
            }
            case VIDIOC_ENUM_FRAMESIZES: {
                auto& entry = *static_cast<v4l2_frmsizeenum*>(argument);
                auto sizes = of_kind(entry.pixel_format);
                const auto again = std::ranges::unique(sizes, [](const auto& a, const auto& b) {
                    return a.width == b.width && a.height == b.height;
                });
                sizes.erase(again.begin(), again.end());
                return answer(entry, sizes, [&](const CameraFormat& format) {
                    entry.type = V4L2_FRMSIZE_TYPE_DISCRETE;
                    entry.discrete = {format.width, format.height};
                });
            }
            case VIDIOC_ENUM_FRAMEINTERVALS: {
                auto& entry = *static_cast<v4l2_frmivalenum*>(argument);
                std::vector<CameraFormat> rates;
                for (const auto& format : of_kind(entry.pixel_format))
                    if (format.width == entry.width && format.height == entry.height && format.fps > 0)
                        rates.push_back(format);
                return answer(entry, rates, [&](const CameraFormat& format) {
                    entry.type = V4L2_FRMIVAL_TYPE_DISCRETE;
                    entry.discrete = {1000, static_cast<std::uint32_t>(format.fps * 1000)};
                });
            }
            default:
                return ENOTTY;
            }
        }
        int descriptor() const override { return -1; }

    private:
        template <class Entry, class Items, class Take>
        static int answer(const Entry& entry, const Items& items, Take take) {
            if (entry.index >= items.size())
                return EINVAL;
            take(items[entry.index]);
            return 0;
        }
        std::vector<std::uint32_t> kinds() const {
            std::vector<std::uint32_t> kinds;
            for (const auto& format : m_device.formats)
                if (kinds.empty() || kinds.back() != format.pixels)
                    kinds.push_back(format.pixels);
            return kinds;
        }
        std::vector<CameraFormat> of_kind(std::uint32_t pixels) const {
            std::vector<CameraFormat> formats;
            for (const auto& format : m_device.formats)
                if (format.pixels == pixels)
                    formats.push_back(format);
            return formats;
        }

        const Device m_device;
    };

    std::vector<Device> m_devices;
};

} // namespace velmo::rtc
