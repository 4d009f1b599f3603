#pragma once
#include "core/bytes.h"

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/ip/udp.hpp>

#include <chrono>
#include <expected>
#include <string>

namespace velmo::forwarding {

using boost::asio::ip::udp;

/// Between a member and us. We may have several addresses, and must answer from the one that was asked.
struct Route {
    udp::endpoint member;
    boost::asio::ip::address ours{}; ///< 0.0.0.0 when there is only one

    bool operator==(const Route&) const = default;
};

struct Datagram {
    std::array<std::uint8_t, 1500> bytes;
    std::size_t size = 0;
    Route route{};
    std::chrono::nanoseconds age{}; ///< since it arrived

    std::span<std::uint8_t> content() { return std::span(bytes).first(size); }
};

/// A UDP socket that takes many datagrams at once, and never waits.
class PacketSocket {
public:
    static constexpr std::size_t batch = 64;

    /// Port 0 picks a free one.
    static std::expected<PacketSocket, std::string> open(const boost::asio::any_io_executor& executor,
                                                         const boost::asio::ip::address& address,
                                                         std::uint16_t port);

    udp::socket& socket() { return m_socket; }

    /// Reads as many as there are, up to a batch. Gives their number.
    std::size_t read(std::span<Datagram> into);
    /// What the network doesn't take is lost, as on the way. At most a batch.
    void write(std::span<Datagram> datagrams);

private:
    PacketSocket(udp::socket socket, bool is_everywhere)
        : m_socket(std::move(socket)), m_is_everywhere(is_everywhere) {}

    udp::socket m_socket;
    bool m_is_everywhere; ///< at all addresses of this machine
};

} // namespace velmo::forwarding
