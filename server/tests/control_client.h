#pragma once
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>

#include <string>
#include <utility>

namespace velmo::server::test {

/// Sends commands to a server's second port: see server/control.h.
class ControlClient {
public:
    explicit ControlClient(std::uint16_t port) {
        m_socket.connect({boost::asio::ip::address_v4::loopback(), port});
    }
    std::string operator()(std::string command) {
        boost::asio::write(m_socket, boost::asio::buffer(command += '\n'));
        m_input.resize(boost::asio::read_until(m_socket, boost::asio::dynamic_buffer(m_input), '\n') - 1);
        return std::exchange(m_input, {});
    }

private:
    boost::asio::io_context m_context;
    boost::asio::ip::tcp::socket m_socket{m_context};
    std::string m_input;
};

} // namespace velmo::server::test
