#include "rtc/transfer_messages.h"

#include "core/verify.h"

using namespace velmo;

/// Messages to somebody who asked for a few blocks, each preceded by its length.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    rtc::IncomingBlocks incoming;
    incoming.expect(0, 0);
    incoming.expect(1, 40'000);
    incoming.expect(2, rtc::block_size);
    for (ByteView rest(data, size); rest.size() > 2;) {
        const auto length = std::min<std::size_t>(rest.size() - 2, rest[0] << 8 | rest[1]);
        const auto message = rest.subspan(2, length);
        rtc::read_transfer_text(text_of(message));
        if (const auto block = incoming.add(message); block && *block)
            VERIFY((*block)->content.size() <= rtc::block_size);
        rest = rest.subspan(2 + length);
    }
    return 0;
}
