#pragma once
#include "core/bytes.h"
#include "net/link_settings.h"

#include <boost/asio/awaitable.hpp>

#include <chrono>
#include <expected>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace velmo::net {

struct HttpRequest {
    std::string method;
    std::string path;
    std::vector<std::pair<std::string, std::string>> headers{};
    Bytes body{};
};

struct HttpReply {
    unsigned status = 0;
    Bytes body{};
    std::string date{}; ///< the time by the server's clock when it wrote the answer; may be empty
};

/// Why there was no answer.
struct HttpError {
    enum Kind : std::uint8_t {
        Unreachable, ///< or the address isn't that of a website
        Silent,      ///< the answer took too long
        BrokeOff,    ///< the answer was incomplete or larger than allowed
    };
    Kind kind;
    std::string text; ///< for the log
};

/// Sends requests to one website, such as the files that the account server offers beside its WebSocket
/// (`http_base_url`). Requests run one after the other over a single connection, opened for the first one.
/// Belongs to one strand; cancelling a request closes the connection.
class HttpClient {
public:
    /// Only scheme, host and port of the address count. A request fails after `silence` without a received
    /// byte.
    explicit HttpClient(std::string site, LinkSettings settings = {},
                        std::chrono::milliseconds patience = std::chrono::seconds(60));
    ~HttpClient();
    HttpClient(HttpClient&&) noexcept;

    /// The answer, whatever its status, unless its body exceeds the given size.
    boost::asio::awaitable<std::expected<HttpReply, HttpError>> ask(HttpRequest request,
                                                                    std::size_t largest_body = 0);
    /// Like ask(), but returns as soon as the headers have arrived. The body isn't read, however large it is.
    boost::asio::awaitable<std::expected<HttpReply, HttpError>> ask_for_head(HttpRequest request);

private:
    class Connection;

    /// Returns the connection on which the answer will arrive.
    boost::asio::awaitable<std::expected<std::unique_ptr<Connection>, HttpError>> send(HttpRequest request);
    boost::asio::awaitable<std::expected<void, HttpError>> connect();

    std::string m_site;
    LinkSettings m_settings;
    std::chrono::milliseconds m_patience;
    std::unique_ptr<Connection> m_connection;
};

} // namespace velmo::net
