#pragma once
#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/ip/tcp.hpp>

#include <expected>
#include <string>

namespace velmo::forwarding {

/// Listens for connections on this port. The error says where, and why it failed.
std::expected<boost::asio::ip::tcp::acceptor, std::string>
open_tcp_port(const boost::asio::any_io_executor& executor, const boost::asio::ip::tcp::endpoint& place);

} // namespace velmo::forwarding
