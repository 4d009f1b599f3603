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
    std::string date{}; ///< by the server's clock, as it wrote that; empty without any
};

/// Why there is no answer.
struct HttpError {
    enum Kind : std::uint8_t {
        Unreachable, ///< or no address of a website
        Silent,      ///< it took too long
        BrokeOff,    ///< the answer isn't whole, or larger than allowed
    };
    Kind kind;
    std::string text; ///< for the log
};

/// One website, such as the files that the account server keeps beside its WebSocket (`http_base_url`).
/// Requests go one after the other over one connection, which is made for the first one. Belongs to one
/// strand; a cancelled request closes it.
class HttpClient {
public:
    /// Of the site's http or https address only scheme, host and port count. A request ends after that time
    /// without a byte.
    explicit HttpClient(std::string site, LinkSettings settings = {},
                        std::chrono::milliseconds patience = std::chrono::seconds(60));
    ~HttpClient();
    HttpClient(HttpClient&&) noexcept;

    /// The answer, whatever its status. A body may be that large.
    boost::asio::awaitable<std::expected<HttpReply, HttpError>> ask(HttpRequest request,
                                                                    std::size_t largest_body = 0);
    /// The same as soon as its head is there: the body isn't read, however large it is.
    boost::asio::awaitable<std::expected<HttpReply, HttpError>> ask_for_head(HttpRequest request);

private:
    class Connection;

    /// Gives the connection on which the answer will come.
    boost::asio::awaitable<std::expected<std::unique_ptr<Connection>, HttpError>> send(HttpRequest request);
    boost::asio::awaitable<std::expected<void, HttpError>> connect();

    std::string m_site;
    LinkSettings m_settings;
    std::chrono::milliseconds m_patience;
    std::unique_ptr<Connection> m_connection;
};

} // namespace velmo::net
