#include "core/verify.h"
#include "server/media/data_channels.h"
#include "server/media/fuzz/quiet.h"

#include <boost/asio/io_context.hpp>

#include <deque>

using namespace velmo;
using namespace velmo::forwarding;

/// Two ends communicate while the input changes bytes on the way.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    boost::asio::io_context loop;
    std::deque<Bytes> to_server, to_member;
    const auto ignore = [](std::string_view, std::string_view message) {
        VERIFY(message.size() <= DataChannels::largest_message);
    };
    const auto into = [](std::deque<Bytes>& way) {
        return [&way](ByteView packet) { way.emplace_back(packet.begin(), packet.end()); };
    };
    DataChannels server(loop.get_executor(), {into(to_member), ignore});
    DataChannels member(loop.get_executor(), {into(to_server), ignore});
    member.open("_reliable", true);
    ByteView input(data, size);
    for (int i = 0; i < 100 && !(to_server.empty() && to_member.empty()); ++i) {
        if (!to_member.empty()) {
            member.receive(to_member.front());
            to_member.pop_front();
        }
        if (to_server.empty())
            continue;
        auto packet = std::move(to_server.front());
        to_server.pop_front();
        if (input.size() >= 2 && !packet.empty()) {
            packet[input[0] % packet.size()] ^= input[1];
            input = input.subspan(2);
        }
        server.receive(packet);
        member.send("_reliable", text_of(input));
    }
    server.receive(input);
    return 0;
}
