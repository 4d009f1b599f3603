#pragma once
#include "core/bytes.h"

#include <api/scoped_refptr.h>
#include <api/video/i420_buffer.h>
#include <cstdint>

namespace velmo::rtc {

/// A picture as delivered by a camera.
struct CameraFrame {
    std::uint32_t pixels = 0; ///< the pixel format's V4L2 code
    int width = 0;
    int height = 0;
    int stride = 0; ///< bytes from one row to the next; 0 for compressed formats
    ByteView data{};
};

/// Whether this pixel format is supported.
bool is_readable(std::uint32_t pixels);

/// Returns a picture with even dimensions; null if the frame is corrupt.
::rtc::scoped_refptr<webrtc::I420Buffer> planes_of(const CameraFrame& frame);

} // namespace velmo::rtc
