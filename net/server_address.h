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

/// A URL, taken apart for connecting.
struct ServerUrl {
    bool tls = false;      ///< exactly for wss: and https:
    std::string host;      ///< without the brackets of an IPv6 address
    std::string port;      ///< 443 or 80 when the URL names none
    std::string authority; ///< host and port as the URL has them
    std::string target;    ///< path and query

    bool operator==(const ServerUrl&) const = default;
};
/// Of a server's WebSocket. An error says what is wrong with the URL.
std::expected<ServerUrl, std::string> parse_server_url(std::string_view url);
std::expected<ServerUrl, std::string> parse_http_url(std::string_view url);

/// The host of a URL as it is looked up: without user, port and brackets. Whatever else is wrong with the
/// URL.
std::string host_of(std::string_view url);

/// What a server offers beside its WebSocket, such as files, begins with this: "https://" or "http://", and
/// the host. Only ws: and other schemes give up encryption.
std::string http_base_url(std::string_view server);

} // namespace velmo::net
