#include "core/verify.h"
#include "messenger/stickers/pack.h"

/// A pack of stickers from somebody else.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace velmo;
    const ByteView input(data, size);
    stickers::look_at(input);
    if (const auto pack = stickers::read_pack(input))
        VERIFY(stickers::read_pack(stickers::write_pack(*pack)));
    return 0;
}
