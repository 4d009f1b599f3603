#include "core/verify.h"
#include "server/media/arrivals.h"
#include "server/media/rtcp.h"
#include "server/media/rtp.h"
#include "server/media/stun.h"

using namespace velmo;
using namespace velmo::forwarding;

/// Whatever a stranger sends to the port for sound and pictures.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const ByteView packet(data, size);
    if (const auto request = BindingRequest::read(packet)) {
        request->is_signed_with("password");
        const auto answer = request->answer({}, "password");
        VERIFY(answer.size() > 20);
    }
    if (const auto media = RtpPacket::read(packet, {.mid = 1, .rid = 2, .level = 3, .transport = 4}))
        Vp8Header::read(media->payload);
    for (const auto& message : read_control(packet))
        if (const auto* request = std::get_if<RepeatRequest>(&message)) {
            const auto again = read_control(request->write());
            VERIFY(again.size() == 1);
        }
    return 0;
}
