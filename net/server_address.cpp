#include "net/server_address.h"

#include "core/text.h"

#include <boost/asio/ip/address_v4.hpp>

#include <algorithm>
#include <charconv>

namespace velmo::net {
namespace {

/// Used by people who run a server on their own machine; there is no public one.
constexpr std::string_view default_host = "localhost:5273";

constexpr std::string_view website_port = ":5273";

std::string_view after(std::string_view text, std::string_view mark) {
    auto at = text.find(mark);
    return at == text.npos ? text : text.substr(at + mark.size());
}

/// The part between the scheme and the path, without a user name.
std::string_view authority_of(std::string_view url) {
    auto rest = after(url, "://");
    return after(rest.substr(0, rest.find_first_of("/?#")), "@");
}

bool is_port(std::string_view text) {
    std::uint16_t port = 0;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), port);
    return error == std::errc() && end == text.data() + text.size() && port > 0;
}

/// The position of the colon before the port. An IPv6 address contains colons too, inside its brackets.
std::size_t port_mark(std::string_view authority) {
    auto bracket = authority.rfind(']');
    return authority.find(':', bracket == authority.npos ? 0 : bracket);
}

std::expected<ServerUrl, std::string> parse(std::string_view url, std::string_view secure_scheme) {
    auto is_plain = [](char character) { return character > ' ' && character < '\x7f'; };
    if (!std::ranges::all_of(url, is_plain))
        return std::unexpected("unexpected character in the address");

    ServerUrl parts;
    parts.tls = url.starts_with(secure_scheme);
    parts.authority = authority_of(url);
    parts.host = host_of(url);
    if (parts.host.empty())
        return std::unexpected("no host");

    parts.port = parts.tls ? "443" : "80";
    if (const auto mark = port_mark(parts.authority); mark != parts.authority.npos)
        parts.port = parts.authority.substr(mark + 1);
    if (!is_port(parts.port))
        return std::unexpected("invalid port");

    auto rest = after(url, "://");
    rest = rest.substr(0, rest.find('#'));
    parts.target = rest.substr(std::min(rest.find_first_of("/?"), rest.size()));
    if (!parts.target.starts_with('/'))
        parts.target.insert(0, "/");
    return parts;
}

} // namespace

bool is_local_host(std::string_view host) {
    if (host == "localhost" || host == "127.0.0.1")
        return true;
    boost::system::error_code not_an_address;
    boost::asio::ip::make_address_v4(host, not_an_address);
    return !not_an_address && host.starts_with("192.168.");
}

std::string normalize_server(std::string_view url) {
    auto authority = authority_of(url);
    auto host = text::lower(authority.substr(0, port_mark(authority)));
    if (host.empty())
        return std::string(default_host);
    if (is_local_host(host))
        host += website_port;
    return host;
}

std::string host_of(std::string_view url) {
    const auto authority = authority_of(url);
    auto host = authority.substr(0, port_mark(authority));
    host.remove_prefix(std::min(host.find_first_not_of('['), host.size()));
    return std::string(host.substr(0, host.find_last_not_of(']') + 1));
}

std::expected<ServerUrl, std::string> parse_server_url(std::string_view url) { return parse(url, "wss:"); }

std::expected<ServerUrl, std::string> parse_http_url(std::string_view url) { return parse(url, "https:"); }

std::string http_base_url(std::string_view server) {
    const auto mark = server.find("://");
    const bool secure = mark == server.npos || server.substr(0, mark) == "wss";
    const auto rest = after(server, "://");
    return (secure ? "https://" : "http://") + std::string(rest.substr(0, rest.find_first_of("/?#")));
}

} // namespace velmo::net
