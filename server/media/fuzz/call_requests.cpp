#include "server/media/fuzz/quiet.h"
#include "server/media/room_registry.h"

#include <boost/asio/io_context.hpp>

using namespace velmo;
using namespace velmo::forwarding;

namespace {

class Silent final : public Signal {
public:
    void send(const media::Response& response) override { protobuf::write(response); }
    void close() override {}
    void cut() override {}
};

} // namespace

/// Anything that participants could send to the signalling port and to each other. Each line is one message;
/// its first byte selects the sender.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    static boost::asio::io_context loop; // NOLINT: lives as long as the process
    static const auto port = *UdpPort::open(loop.get_executor(), boost::asio::ip::address_v4::loopback(), 0);
    static RoomRegistry registry(*port, std::chrono::hours(1), 20);
    std::array<std::shared_ptr<Member>, 2> members;
    for (std::size_t i = 0; i < members.size(); ++i) {
        const auto name = std::to_string(i);
        registry.admit("room", name);
        const auto token = registry.check(registry.mint().make("room", name, name));
        members[i] = registry.enter(*token, {std::make_shared<Silent>(), "127.0.0.1"});
    }
    auto now = Clock::now();
    for (auto input = text_of({data, size}); !input.empty();) {
        const auto line = input.substr(0, input.find('\n'));
        input.remove_prefix(std::min(line.size() + 1, input.size()));
        if (line.empty())
            continue;
        const auto& member = members[static_cast<std::uint8_t>(line[0]) % members.size()];
        if (const auto request = protobuf::read<media::Request>(bytes_of(line.substr(1))))
            member->receive(*request);
        if (auto* room = registry.room_named("room"))
            room->pass_message(*member, "_reliable", line.substr(1));
        registry.tick(now += std::chrono::milliseconds(400));
    }
    registry.close_all(media::Leave::Reason::ServerShutdown);
    members = {};
    loop.poll();
    return 0;
}
