#pragma once
#include <expected>
#include <string>
#include <string_view>

namespace velmo::net {

/// Whether a host is this machine or one of the home network 192.168.x.y. Such servers are spoken to without
/// TLS.
bool is_local_host(std::string_view host);

/// The server's host out of its WebSocket URL: lower case, without scheme, user, port and path. Local hosts
/// get the port of their website, 5273. An empty address gives the default server.
std::string normalize_server(std::string_view url);

/// A WebSocket URL, taken apart for connecting.
struct ServerUrl {
    bool tls = false;      ///< exactly for wss:
    std::string host;      ///< without the brackets of an IPv6 address
    std::string port;      ///< 443 or 80 when the URL names none
    std::string authority; ///< host and port as the URL has them
    std::string target;    ///< path and query

    bool operator==(const ServerUrl&) const = default;
};
/// An error says what is wrong with the URL.
std::expected<ServerUrl, std::string> parse_server_url(std::string_view url);

} // namespace velmo::net
