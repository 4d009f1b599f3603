#pragma once
#include "core/bytes.h"
#include "net/link_settings.h"
#include "net/server_address.h"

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
};

/// What the account server keeps beside its WebSocket: sealed files. Requests go one after the other over one
/// connection, which is made for the first one. Belongs to one strand; a cancelled request closes it.
class HttpClient {
public:
    /// The server is given by its full WebSocket address. A request ends after that time without a byte.
    explicit HttpClient(std::string server, LinkSettings settings = {},
                        std::chrono::milliseconds patience = std::chrono::seconds(60));
    ~HttpClient();
    HttpClient(HttpClient&&) noexcept;

    /// The answer, whatever its status. A body may be that large. The error is a text for the log.
    boost::asio::awaitable<std::expected<HttpReply, std::string>> ask(HttpRequest request,
                                                                      std::size_t largest_body = 0);

private:
    class Connection;

    boost::asio::awaitable<std::expected<void, std::string>> connect();

    std::string m_server;
    LinkSettings m_settings;
    std::chrono::milliseconds m_patience;
    std::unique_ptr<Connection> m_connection;
};

} // namespace velmo::net
