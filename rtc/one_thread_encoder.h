#pragma once
#include <api/video_codecs/video_encoder.h>
#include <memory>

namespace velmo::rtc {

/// The same encoder on one thread. The library would give a large picture several, which wait for each other
/// in a busy loop: a call in which many share their screens then takes the whole machine.
std::unique_ptr<webrtc::VideoEncoder> on_one_thread(std::unique_ptr<webrtc::VideoEncoder> encoder);

} // namespace velmo::rtc
