#pragma once
#include "net/tasks.h"

#include <boost/asio/ip/tcp.hpp>

#include <expected>
#include <string>
#include <vector>

namespace velmo::net {

using Endpoints = std::vector<asio::ip::tcp::endpoint>;

/// Looks up the addresses of a host. The system call can't be interrupted and may take half a minute if no
/// name server answers, but neither a cancelled lookup nor the end of the program waits for it.
asio::awaitable<std::expected<Endpoints, std::string>> resolve(std::string host, std::string port);

} // namespace velmo::net
