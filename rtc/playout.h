#pragma once
#include <api/scoped_refptr.h>
#include <modules/audio_device/include/audio_device.h>

namespace velmo::rtc {

/// What the library takes for the computer's sound card. It only plays: what it recorded would go into every
/// track, that of shared sound included.
::rtc::scoped_refptr<webrtc::AudioDeviceModule> playout();

} // namespace velmo::rtc
