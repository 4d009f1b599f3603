#include "core/verify.h"
#include "rtc/frame_cipher.h"
#include "rtc/sdp_sound.h"

using namespace velmo;

/// Frames as a media server hands them on, and what it says of the sound that it offers.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static rtc::FrameCipher cipher(Room::from_secret(Secret<16>()));
    const ByteView input(data, size);
    Bytes sealed;
    for (const std::size_t readable : {1, 3, 10}) {
        cipher.open(input, readable);
        if (cipher.seal(input, readable, sealed)) {
            VERIFY(std::ranges::equal(cipher.open(sealed, readable).value(), input));
            sealed[size / 2] ^= 1;
            VERIFY(!cipher.open(sealed, readable));
        }
    }
    const auto half = text_of(input.first(size / 2)), rest = text_of(input.subspan(size / 2));
    rtc::with_stereo_as_offered(half, rest);
    rtc::without_repeats(half);
    rtc::with_repeats(half);
    return 0;
}
