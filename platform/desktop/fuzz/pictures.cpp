#include "platform/desktop/pictures.h"

#include "core/verify.h"

/// Checks that a picture from outside never exceeds its size limit. Qt's own readers aren't instrumented for
/// the fuzzer.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace velmo;
    const ByteView input(data, size);
    const auto whole = pictures::size_of(input);
    if (whole && std::int64_t{whole->width()} * whole->height() >
                     1'000'000) // decoding it could take a lot of memory and time
        return 0;
    const auto fits = [](const QImage& picture, int side) {
        return picture.width() <= side && picture.height() <= side;
    };
    VERIFY(fits(pictures::read_small(input), 256));
    VERIFY(fits(pictures::read(input, {64, 64}), 64));
    int frames = 0;
    if (pictures::moves(input))
        pictures::each_frame(input, {100, 100}, [&](const QImage& frame, auto) {
            VERIFY(fits(frame, 100));
            return ++frames < 30;
        });
    return 0;
}
