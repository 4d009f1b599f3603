#pragma once
#include "rtc/microphone.h"

#include <api/scoped_refptr.h>
#include <modules/audio_device/include/audio_device.h>

namespace velmo::rtc {

/// What the library takes for the computer's sound card. It only plays: what it recorded would go into every
/// track, that of shared sound included.
::rtc::scoped_refptr<webrtc::AudioDeviceModule> playout();

/// The last one who asks hears every frame before it is played, for as long as it lives.
void tell_what_is_played(const std::shared_ptr<VoiceCleaner>& cleaner);

} // namespace velmo::rtc
