#include "core/verify.h"
#include "messenger/stickers/pack.h"

/// A sticker pack from an untrusted source.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace velmo;
    const ByteView input(data, size);
    stickers::look_at(input);
    if (const auto pack = stickers::read_pack(input))
        VERIFY(stickers::read_pack(stickers::write_pack(*pack)));
    return 0;
}
