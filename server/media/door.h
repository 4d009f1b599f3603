#pragma once
#include "server/media/house.h"
#include "server/media/strangers.h"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>

#include <expected>

namespace velmo::forwarding {

/// Where members knock: HTTP, and a WebSocket for whoever has a token.
class Door {
public:
    /// Port 0 picks a free one.
    static std::expected<std::unique_ptr<Door>, std::string>
    open(const boost::asio::any_io_executor& executor, const boost::asio::ip::address& address,
         std::uint16_t port, House& house);

    std::uint16_t port() const { return m_port; }

private:
    Door(boost::asio::ip::tcp::acceptor acceptor, std::uint16_t port, House& house);
    boost::asio::awaitable<void> accept();

    boost::asio::ip::tcp::acceptor m_acceptor;
    std::uint16_t m_port;
    House& m_house;
    Strangers m_strangers{100}; ///< who haven't shown a token yet
};

} // namespace velmo::forwarding
