#include "core/verify.h"
#include "rtc/signaling_frames.h"

using namespace velmo;

/// Frames from a hostile server, and signals sealed by somebody in the room.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static const auto room = Room::from_secret(Secret<16>());
    const ByteView input(data, size);
    if (const auto payload = rtc::read_signal_payload(input)) {
        const auto written = rtc::write_signal_payload(*payload);
        VERIFY(rtc::read_signal_payload(bytes_of(written)) == payload);
    }
    if (auto frame = json::parse_object(text_of(input)))
        rtc::read_room_frame(std::move(*frame), room, "me");
    return 0;
}
