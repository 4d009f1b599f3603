#pragma once
#include "core/bytes.h"
#include "server/media/time.h"

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/ip/udp.hpp>

#include <expected>
#include <string>

namespace velmo::forwarding {

using boost::asio::ip::udp;

/// The addresses of a participant and of this server. We may have several, and must answer from the one that
/// was contacted.
struct Route {
    udp::endpoint member;
    boost::asio::ip::address ours{}; ///< 0.0.0.0 if there is only one

    bool operator==(const Route&) const = default;
};

struct Datagram {
    std::array<std::uint8_t, 1500> bytes;
    std::size_t size = 0;
    Route route{};
    Time arrived{};

    std::span<std::uint8_t> content() { return std::span(bytes).first(size); }
};

/// A UDP socket that processes many datagrams at once and never blocks.
class PacketSocket {
public:
    static constexpr std::size_t batch = 64;

    /// Port 0 chooses a free one.
    static std::expected<PacketSocket, std::string> open(const boost::asio::any_io_executor& executor,
                                                         const boost::asio::ip::address& address,
                                                         std::uint16_t port);

    udp::socket& socket() { return m_socket; }

    /// Reads the available datagrams, up to a batch, and returns their number.
    std::size_t read(std::span<Datagram> into);
    /// Writes at most a batch. Whatever the network doesn't accept is lost, as if on the way.
    void write(std::span<Datagram> datagrams);

private:
    PacketSocket(udp::socket socket, bool is_everywhere)
        : m_socket(std::move(socket)), m_is_everywhere(is_everywhere) {}

    udp::socket m_socket;
    bool m_is_everywhere; ///< it listens on all addresses of this machine
};

} // namespace velmo::forwarding
