#pragma once
#include <api/video_codecs/video_encoder.h>
#include <memory>

namespace velmo::rtc {

/// Limits an encoder to one thread. For large pictures, the library would use several that wait for each
/// other in a busy loop; a call in which many people share their screens would then use up the whole machine.
std::unique_ptr<webrtc::VideoEncoder> on_one_thread(std::unique_ptr<webrtc::VideoEncoder> encoder);

} // namespace velmo::rtc
