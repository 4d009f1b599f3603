#pragma once
#include "rtc/call_microphone.h"

#include <api/scoped_refptr.h>
#include <modules/audio_device/include/audio_device.h>

namespace velmo::rtc {

/// The sound device as seen by the library. It only plays: anything it recorded would go into every track,
/// including shared sound.
::rtc::scoped_refptr<webrtc::AudioDeviceModule> playout();

/// The last cleaner passed here receives every frame before it is played, for as long as it exists.
void tell_what_is_played(const std::shared_ptr<VoiceCleaner>& cleaner);

} // namespace velmo::rtc
