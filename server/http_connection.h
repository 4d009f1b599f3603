#pragma once
#include "server/services.h"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>

namespace velmo::server {

/// Serves a new connection until it ends: HTTP requests, or a WebSocket if the client asks for one.
boost::asio::awaitable<void> serve_connection(Services& services, boost::asio::ip::tcp::socket socket,
                                              forwarding::Strangers::Place stranger);

} // namespace velmo::server
