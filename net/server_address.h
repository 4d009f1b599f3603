#pragma once
#include <string>
#include <string_view>

namespace velmo::net {

/// Whether a host is this machine or one of the home network 192.168.x.y: such servers are spoken to without
/// TLS.
bool is_local_host(std::string_view host);

/// The server's host out of its WebSocket URL: lower case, without scheme, user, port and path. Local hosts
/// get the port of their website, 5273. An empty address gives the default server.
std::string normalize_server(std::string_view url);

} // namespace velmo::net
