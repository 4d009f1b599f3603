#pragma once
#include "server/client.h"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/message.hpp>

namespace velmo::server {

/// Answers an upgrade request and serves the client until its connection ends.
boost::asio::awaitable<void>
serve_web_socket(Services& services, boost::asio::ip::tcp::socket socket,
                 boost::beast::http::request<boost::beast::http::empty_body> upgrade,
                 forwarding::Strangers::Place stranger);

} // namespace velmo::server
