#pragma once
#include "net/tasks.h"

#include <boost/asio/ip/tcp.hpp>

#include <expected>
#include <string>
#include <vector>

namespace velmo::net {

using Endpoints = std::vector<asio::ip::tcp::endpoint>;

/// Looks up a host's addresses. The system can't be interrupted at that, and may take half a minute when no
/// name server answers: neither a cancelled look-up nor the end of the program waits for it.
asio::awaitable<std::expected<Endpoints, std::string>> resolve(std::string host, std::string port);

} // namespace velmo::net
