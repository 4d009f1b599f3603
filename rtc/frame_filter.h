#pragma once
#include "rtc/frame_cipher.h"

#include <api/frame_transformer_interface.h>

namespace velmo::rtc {

/// For one sender: its frames leave sealed, or not at all. For one receiver: only those go on that open.
::rtc::scoped_refptr<webrtc::FrameTransformerInterface> frame_filter(std::shared_ptr<FrameCipher> cipher);

} // namespace velmo::rtc
