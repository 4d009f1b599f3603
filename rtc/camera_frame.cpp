#include "rtc/camera_frame.h"

#include <algorithm>
#include <array>
#include <linux/videodev2.h>
#include <third_party/libyuv/include/libyuv.h>

namespace velmo::rtc {
namespace {

constexpr std::array readable{V4L2_PIX_FMT_NV12, V4L2_PIX_FMT_YUYV, V4L2_PIX_FMT_MJPEG, V4L2_PIX_FMT_JPEG,
                              V4L2_PIX_FMT_UYVY, V4L2_PIX_FMT_NV21, V4L2_PIX_FMT_YUV420};

struct Planes {
    webrtc::I420Buffer& buffer;

    std::uint8_t *y = buffer.MutableDataY(), *u = buffer.MutableDataU(), *v = buffer.MutableDataV();
    int y_stride = buffer.StrideY(), u_stride = buffer.StrideU(), v_stride = buffer.StrideV();
    int width = buffer.width(), height = buffer.height();
};

bool convert_packed(const CameraFrame& frame, const Planes& to) {
    if (frame.data.size() < std::size_t(frame.stride) * frame.height || frame.stride < 2 * frame.width)
        return false;
    const auto convert = frame.pixels == V4L2_PIX_FMT_YUYV ? libyuv::YUY2ToI420 : libyuv::UYVYToI420;
    return convert(frame.data.data(), frame.stride, to.y, to.y_stride, to.u, to.u_stride, to.v, to.v_stride,
                   to.width, to.height) == 0;
}

bool convert_planes(const CameraFrame& frame, const Planes& to) {
    const auto rows = std::size_t(frame.height) + (std::size_t(frame.height) + 1) / 2;
    if (frame.data.size() < std::size_t(frame.stride) * rows || frame.stride < frame.width)
        return false;
    const auto* luma = frame.data.data();
    const auto* chroma = luma + std::size_t(frame.stride) * frame.height;
    if (frame.pixels == V4L2_PIX_FMT_YUV420) {
        const int half = frame.stride / 2;
        const auto* other = chroma + std::size_t(half) * ((frame.height + 1) / 2);
        return libyuv::I420Copy(luma, frame.stride, chroma, half, other, half, to.y, to.y_stride, to.u,
                                to.u_stride, to.v, to.v_stride, to.width, to.height) == 0;
    }
    const auto convert = frame.pixels == V4L2_PIX_FMT_NV12 ? libyuv::NV12ToI420 : libyuv::NV21ToI420;
    return convert(luma, frame.stride, chroma, frame.stride, to.y, to.y_stride, to.u, to.u_stride, to.v,
                   to.v_stride, to.width, to.height) == 0;
}

/// JPEG uses the full range of a byte. In videos, brightness ranges from 16 to 235 and colour from 16 to 240.
void make_videos_range(const Planes& of) {
    const auto narrow = [](std::uint8_t* row, int stride, int width, int height, std::uint32_t levels) {
        constexpr std::uint32_t one = 1 << 16;
        const std::uint32_t factor = levels * one / 255, start = 16 * one + one / 2;
        for (; height > 0; --height, row += stride)
            for (int x = 0; x < width; ++x)
                row[x] = static_cast<std::uint8_t>((row[x] * factor + start) / one);
    };
    narrow(of.y, of.y_stride, of.width, of.height, 219);
    narrow(of.u, of.u_stride, of.width / 2, of.height / 2, 224);
    narrow(of.v, of.v_stride, of.width / 2, of.height / 2, 224);
}

bool convert_jpeg(const CameraFrame& frame, const Planes& to) {
    int width = 0, height = 0;
    if (libyuv::MJPGSize(frame.data.data(), frame.data.size(), &width, &height) != 0 ||
        width != frame.width || height != frame.height ||
        libyuv::MJPGToI420(frame.data.data(), frame.data.size(), to.y, to.y_stride, to.u, to.u_stride, to.v,
                           to.v_stride, width, height, to.width, to.height) != 0)
        return false;
    make_videos_range(to);
    return true;
}

} // namespace

bool is_readable(std::uint32_t pixels) { return std::ranges::count(readable, pixels) > 0; }

::rtc::scoped_refptr<webrtc::I420Buffer> planes_of(const CameraFrame& frame) {
    const int width = frame.width & ~1, height = frame.height & ~1;
    if (width < 2 || height < 2)
        return nullptr;
    const auto buffer = webrtc::I420Buffer::Create(width, height);
    const Planes planes{*buffer};
    bool is_whole = false;
    switch (frame.pixels) {
    case V4L2_PIX_FMT_YUYV:
    case V4L2_PIX_FMT_UYVY:
        is_whole = convert_packed(frame, planes);
        break;
    case V4L2_PIX_FMT_NV12:
    case V4L2_PIX_FMT_NV21:
    case V4L2_PIX_FMT_YUV420:
        is_whole = convert_planes(frame, planes);
        break;
    case V4L2_PIX_FMT_MJPEG:
    case V4L2_PIX_FMT_JPEG:
        is_whole = convert_jpeg(frame, planes);
        break;
    default:
        break;
    }
    return is_whole ? buffer : nullptr;
}

} // namespace velmo::rtc
