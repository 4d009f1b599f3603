#include "net/fetch.h"

#include "net/server_address.h"
#include "net/tasks.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>

namespace velmo::net {

std::expected<HttpReply, HttpError> fetch(const std::string& address, std::size_t largest,
                                          std::chrono::milliseconds patience) {
    const auto url = parse_http_url(address);
    if (!url || !address.starts_with("http"))
        return std::unexpected(HttpError{HttpError::Unreachable, "not the address of a website"});
    asio::io_context work;
    HttpClient site(address, {}, 2 * patience);
    HttpRequest request{.method = "GET", .path = url->target, .headers = {{"User-Agent", "velmo/0.1.0"}}};
    std::optional<std::expected<HttpReply, HttpError>> reply;
    asio::co_spawn(
        work,
        [&]() -> asio::awaitable<void> {
            reply = co_await within(patience, site.ask(std::move(request), largest));
        },
        [](const std::exception_ptr&) {});
    work.run();
    return reply ? std::move(*reply) : std::unexpected(HttpError{HttpError::Silent, "no answer in time"});
}

} // namespace velmo::net
