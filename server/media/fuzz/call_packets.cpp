#include "core/verify.h"
#include "server/media/arrivals.h"
#include "server/media/fuzz/quiet.h"
#include "server/media/rtcp.h"
#include "server/media/rtp.h"
#include "server/media/srtp.h"
#include "server/media/stun.h"

using namespace velmo;
using namespace velmo::forwarding;

static void report_arrivals(ByteView input) {
    Arrivals arrivals;
    auto now = Clock::now();
    for (; input.size() >= 3; input = input.subspan(3)) {
        arrivals.add(static_cast<std::uint16_t>(input[0] << 8 | input[1]), now += input[2] * 1ms);
        if (input[2] % 8 == 0)
            arrivals.report(1);
    }
    while (const auto report = arrivals.report(1))
        VERIFY(read_control(*report).size() == 1);
}

static void cover_and_uncover(ByteView packet) {
    static Srtp stranger{Secret<30>::random()}; // NOLINT: making one takes long
    Bytes bytes(packet.begin(), packet.end());
    VERIFY(!stranger.open(bytes));
    const Secret<30> key;
    bytes.resize(packet.size() + Srtp::room);
    if (const auto closed = packet.size() < 2 ? std::nullopt : Srtp(key).close(bytes)) {
        const auto opened = Srtp(key).open(std::span(bytes).first(closed->size()));
        VERIFY(opened && std::ranges::equal(*opened, packet));
    }
}

/// Anything that a stranger could send to the port for sound and pictures.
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
    report_arrivals(packet);
    cover_and_uncover(packet);
    return 0;
}
