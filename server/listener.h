#pragma once
#include "server/services.h"

#include <boost/asio/ip/tcp.hpp>

#include <expected>
#include <string>

namespace velmo::server {

/// Accepts connections on one port, for both WebSocket and HTTP.
class Listener {
public:
    /// Port 0 chooses a free one.
    static std::expected<Listener, std::string> open(Services& services, const std::string& address,
                                                     std::uint16_t port);
    std::uint16_t port() const { return m_port; }
    void start();
    void stop();

private:
    Listener(Services& services, boost::asio::ip::tcp::acceptor acceptor, std::uint16_t port)
        : m_services(services), m_acceptor(std::move(acceptor)), m_port(port) {}

    Services& m_services;
    boost::asio::ip::tcp::acceptor m_acceptor;
    std::uint16_t m_port;
};

} // namespace velmo::server
