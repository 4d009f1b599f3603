#include "net/fetch.h"

#include "net/http_client.h"
#include "net/tasks.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/beast/http/error.hpp>

namespace velmo::net {

namespace {

namespace http = boost::beast::http;

FetchError error_of(const std::string& text) {
    for (const auto cut : {http::error::partial_message, http::error::end_of_stream, http::error::body_limit})
        if (text == http::make_error_code(cut).message())
            return FetchError::BrokeOff;
    return FetchError::Unreachable;
}

/// The account server's client has its address as a WebSocket's.
std::string socket_address(const std::string& address) {
    return address.starts_with("http") ? "ws" + address.substr(4) : std::string();
}

} // namespace

std::expected<Fetched, FetchError> fetch(const std::string& address, std::size_t largest,
                                         std::chrono::milliseconds patience) {
    const auto url = parse_server_url(socket_address(address));
    if (!url)
        return std::unexpected(FetchError::Unreachable);
    asio::io_context work;
    HttpClient site(socket_address(address), {}, 2 * patience);
    HttpRequest request{.method = "GET", .path = url->target, .headers = {{"User-Agent", "velmo/0.1.0"}}};
    std::optional<std::expected<HttpReply, std::string>> reply;
    asio::co_spawn(
        work,
        [&]() -> asio::awaitable<void> {
            reply = co_await within(patience, site.ask(std::move(request), largest));
        },
        [](std::exception_ptr) {});
    work.run();
    if (!reply)
        return std::unexpected(FetchError::Silent);
    if (!*reply)
        return std::unexpected(error_of(reply->error()));
    return Fetched{(*reply)->status, std::move((*reply)->body)};
}

} // namespace velmo::net
