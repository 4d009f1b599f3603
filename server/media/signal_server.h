#pragma once
#include "server/media/room_registry.h"
#include "server/media/strangers.h"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>

#include <expected>

namespace velmo::forwarding {

/// Where members connect before they hear each other: HTTP, and a WebSocket for whoever has a token.
class SignalServer {
public:
    /// Port 0 picks a free one.
    static std::expected<std::unique_ptr<SignalServer>, std::string>
    open(const boost::asio::any_io_executor& executor, const boost::asio::ip::address& address,
         std::uint16_t port, RoomRegistry& registry);

    std::uint16_t port() const { return m_port; }

private:
    SignalServer(boost::asio::ip::tcp::acceptor acceptor, std::uint16_t port, RoomRegistry& registry);
    boost::asio::awaitable<void> accept();

    boost::asio::ip::tcp::acceptor m_acceptor;
    std::uint16_t m_port;
    RoomRegistry& m_registry;
    Strangers m_strangers{100}; ///< who haven't shown a token yet
};

} // namespace velmo::forwarding
