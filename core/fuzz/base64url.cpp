#include "core/base64url.h"

#include "core/verify.h"

/// Any text that is accepted must be exactly what encoding its bytes gives.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    using namespace velmo;
    const ByteView input(data, size);
    if (const auto decoded = b64url_decode(text_of(input)))
        VERIFY(b64url(*decoded) == text_of(input));
    const auto back = b64url_decode(b64url(input));
    VERIFY(back && std::ranges::equal(*back, input));
    return 0;
}
