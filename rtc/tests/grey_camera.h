#pragma once
#include "rtc/video_device.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <linux/videodev2.h>
#include <string>
#include <sys/mman.h>
#include <thread>
#include <unistd.h>

namespace velmo::rtc {

/// A camera that delivers a uniform grey, or one fixed picture. Its memory is real.
class GreyCamera final : public VideoDevices {
public:
    static constexpr std::uint32_t width = 640, height = 480, size = width * height * 2;

    explicit GreyCamera(std::uint32_t pixels = V4L2_PIX_FMT_YUYV, std::uint32_t stride = 2 * width,
                        std::string picture = std::string(size, '\x80'))
        : m_pixels(pixels), m_stride(stride), m_picture(std::move(picture)) {
        pretend_video_devices(this);
    }
    ~GreyCamera() override { pretend_video_devices(nullptr); }

    std::atomic<int> refusal = 0; ///< the errno returned when pictures are requested

    std::vector<VideoNode> nodes() override { return {{"/dev/video0", "Grey", "usb", 0}}; }
    std::expected<std::unique_ptr<VideoDevice>, int> open(const std::string&) override {
        return std::make_unique<Opened>(*this);
    }

private:
    const std::uint32_t m_pixels, m_stride;
    const std::string m_picture;

    class Opened final : public VideoDevice {
    public:
        explicit Opened(GreyCamera& camera) : m_camera(camera) {
            EXPECT_EQ(::ftruncate(m_memory, off_t{4} * size), 0);
            const auto& picture = camera.m_picture;
            for (off_t buffer = 0; buffer < 4; ++buffer)
                EXPECT_EQ(::pwrite(m_memory, picture.data(), picture.size(), buffer * size),
                          std::ssize(picture));
        }
        Opened(const Opened&) = delete;
        Opened& operator=(const Opened&) = delete;
        ~Opened() override { ::close(m_memory); }

        int descriptor() const override { return m_memory; }
        int ask(unsigned long request, void* argument) override {
            switch (request) {
            case VIDIOC_QUERYCAP:
                static_cast<v4l2_capability*>(argument)->capabilities =
                    V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
                return 0;
            case VIDIOC_ENUM_FMT: {
                auto& format = *static_cast<v4l2_fmtdesc*>(argument);
                format.pixelformat = m_camera.m_pixels;
                return format.index == 0 ? 0 : EINVAL;
            }
            case VIDIOC_ENUM_FRAMESIZES: {
                auto& entry = *static_cast<v4l2_frmsizeenum*>(argument);
                entry.type = V4L2_FRMSIZE_TYPE_DISCRETE;
                entry.discrete = {width, height};
                return entry.index == 0 ? 0 : EINVAL;
            }
            case VIDIOC_S_FMT:
                static_cast<v4l2_format*>(argument)->fmt.pix.bytesperline = m_camera.m_stride;
                return m_camera.refusal;
            case VIDIOC_QUERYBUF: {
                auto& buffer = *static_cast<v4l2_buffer*>(argument);
                buffer.length = size;
                buffer.m.offset = buffer.index * size;
                return 0;
            }
            case VIDIOC_DQBUF: {
                std::this_thread::sleep_for(std::chrono::milliseconds(5));
                auto& buffer = *static_cast<v4l2_buffer*>(argument);
                buffer.bytesused = size;
                buffer.index = 0;
                return m_camera.refusal;
            }
            case VIDIOC_REQBUFS:
            case VIDIOC_QBUF:
            case VIDIOC_STREAMON:
            case VIDIOC_STREAMOFF:
                return 0;
            default:
                return ENOTTY;
            }
        }

    private:
        GreyCamera& m_camera;
        const int m_memory = ::memfd_create("camera", MFD_CLOEXEC);
    };
};

} // namespace velmo::rtc
