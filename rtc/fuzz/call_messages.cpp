#include "rtc/call_messages.h"

#include "core/verify.h"
#include "rtc/sdp_sound.h"

using namespace velmo;

/// What somebody in a call could send: a message, or the description of a link for shared sound.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ByteView input(data, size);
    const auto message = rtc::read_call_message(input);
    VERIFY(rtc::read_call_message(bytes_of(rtc::write_call_message(message))) == message);
    rtc::with_stereo(text_of(input));
    return 0;
}
