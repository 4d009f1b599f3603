#include "server/media/downlink.h"
#include "server/media/fuzz/quiet.h"

#include <boost/asio/io_context.hpp>

using namespace velmo;
using namespace velmo::forwarding;

/// A participant's reports about received packets. They are processed by a library whose checks end the
/// program.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static boost::asio::io_context loop; // NOLINT: these live as long as the process
    static const auto port = *UdpPort::open(loop.get_executor(), boost::asio::ip::address_v4::loopback(), 0);
    static const Certificate certificate;
    Transport transport(*port, certificate, {});
    Downlink line(transport);
    auto now = Clock::now();
    for (ByteView input(data, size); !input.empty();) {
        for (int i = 0; i < 10; ++i) {
            Bytes packet(200);
            line.send(packet);
        }
        const auto part = input.first(std::min<std::size_t>(input.size(), 4 + input[0]));
        input = input.subspan(part.size());
        // The beginning of a well-formed report; the rest is up to the input.
        Bytes report = {0x8F, 205, 0, 0, 0, 0, 0, 1, 0, 0, 0, 1};
        report.insert(report.end(), part.begin(), part.end());
        report.resize((report.size() + 3) / 4 * 4);
        report[3] = static_cast<std::uint8_t>(report.size() / 4 - 1);
        for (const auto& message : read_control(report))
            if (const auto* arrivals = std::get_if<ArrivalReport>(&message))
                line.on(*arrivals, now);
        line.tick(now += std::chrono::milliseconds(input.size() % 400));
        line.padding_due(now);
        line.rate(now);
    }
    return 0;
}
