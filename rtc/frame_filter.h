#pragma once
#include "rtc/frame_cipher.h"

#include <api/frame_transformer_interface.h>

namespace velmo::rtc {

/// For a sender: encrypts its frames, and drops those that can't be. For a receiver: only passes on frames
/// that can be decrypted.
::rtc::scoped_refptr<webrtc::FrameTransformerInterface> frame_filter(std::shared_ptr<FrameCipher> cipher);

} // namespace velmo::rtc
