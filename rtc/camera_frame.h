#pragma once
#include "core/bytes.h"

#include <api/scoped_refptr.h>
#include <api/video/i420_buffer.h>
#include <cstdint>

namespace velmo::rtc {

/// A picture as a camera gives it.
struct CameraFrame {
    std::uint32_t pixels = 0; ///< as V4L2 names it
    int width = 0;
    int height = 0;
    int stride = 0; ///< bytes from one row to the next; 0 for compressed ones
    ByteView data{};
};

/// Whether such pictures can be read.
bool is_readable(std::uint32_t pixels);

/// With even sides. Null for one that came broken.
::rtc::scoped_refptr<webrtc::I420Buffer> planes_of(const CameraFrame& frame);

} // namespace velmo::rtc
