#pragma once
#include <expected>
#include <string>
#include <string_view>

namespace velmo::net {

/// Whether a host is this machine or in the home network 192.168.x.y. Connections to such servers don't use
/// TLS.
bool is_local_host(std::string_view host);

/// The host from a server's WebSocket URL: in lower case, without scheme, user, port and path. Local hosts
/// get the port of their website, 5273. An empty address gives the default server.
std::string normalize_server(std::string_view url);

/// The parts of a URL that are needed for connecting.
struct ServerUrl {
    bool tls = false;      ///< true for wss: and https:
    std::string host;      ///< without the brackets of an IPv6 address
    std::string port;      ///< 443 or 80 if the URL doesn't specify one
    std::string authority; ///< host and port as written in the URL
    std::string target;    ///< path and query

    bool operator==(const ServerUrl&) const = default;
};
/// Parses the URL of a server's WebSocket. The error says what is wrong with it.
std::expected<ServerUrl, std::string> parse_server_url(std::string_view url);
std::expected<ServerUrl, std::string> parse_http_url(std::string_view url);

/// The host of a URL as it is looked up: without user, port and brackets. Works even if other parts of the
/// URL are invalid.
std::string host_of(std::string_view url);

/// The beginning of the addresses of everything that a server offers beside its WebSocket, such as files:
/// "https://" or "http://" and the host. Only ws: and unknown schemes give up encryption.
std::string http_base_url(std::string_view server);

} // namespace velmo::net
