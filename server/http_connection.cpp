#include "server/http_connection.h"

#include "server/web_socket_service.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/string_body.hpp>
#include <boost/beast/http/write.hpp>
#include <boost/beast/websocket/rfc6455.hpp>

#include <array>
#include <ctime>

namespace velmo::server {

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using asio::ip::tcp;

constexpr auto result = asio::as_tuple(asio::use_awaitable);
constexpr std::chrono::milliseconds for_first_request{5000};

std::string http_date() {
    std::time_t now = std::time(nullptr);
    std::tm utc{};
    gmtime_r(&now, &utc);
    std::array<char, 40> text{};
    std::strftime(text.data(), text.size(), "%a, %d %b %Y %H:%M:%S GMT", &utc);
    return text.data();
}

using Parser = http::request_parser<http::empty_body>;

/// An HTTP connection until it ends or becomes a WebSocket.
class HttpConnection {
public:
    HttpConnection(Services& services, tcp::socket socket, forwarding::Strangers::Place stranger)
        : m_services(services), m_stranger(std::move(stranger)), m_stream(std::move(socket)) {}

    asio::awaitable<void> serve();

private:
    asio::awaitable<bool> answer(Parser& parser);
    asio::awaitable<std::optional<std::string>> read_body(Parser& parser, std::size_t most);
    asio::awaitable<void> linger();

    Services& m_services;
    forwarding::Strangers::Place m_stranger; ///< whatever they ask for: everybody may ask
    beast::tcp_stream m_stream;
    beast::flat_buffer m_buffer;
};

asio::awaitable<void> HttpConnection::serve() {
    Visit visit(m_services.visits, [this] {
        boost::system::error_code ignored;
        m_stream.socket().shutdown(tcp::socket::shutdown_both, ignored);
    });
    const std::chrono::milliseconds idle(m_services.limits.idle_ms);
    for (auto patience = std::min(idle, for_first_request);; patience = idle) {
        Parser parser;
        parser.body_limit(boost::none); // The limit is set when the body is read.
        m_stream.expires_after(patience);
        if (auto [error, size] = co_await http::async_read_header(m_stream, m_buffer, parser, result); error)
            co_return;
        m_stranger.stay();
        if (beast::websocket::is_upgrade(parser.get()) && parser.get().target() == "/ws") {
            m_stream.expires_never();
            co_return co_await serve_web_socket(m_services, m_stream.release_socket(), parser.release(),
                                                std::move(m_stranger));
        }
        if (!co_await answer(parser))
            co_return co_await linger();
    }
}

/// Returns false if the connection can't be reused.
asio::awaitable<bool> HttpConnection::answer(Parser& parser) {
    const auto& message = parser.get();
    bool body_read = parser.is_done();
    HttpRequest request;
    request.method = message.method_string();
    request.path = message.target();
    request.token = message["x-velmo-token"];
    request.offset = message["x-velmo-offset"];
    request.range = message[http::field::range];
    request.size = parser.content_length().value_or(0);
    request.read_body = [&](std::size_t most) -> asio::awaitable<std::optional<std::string>> {
        auto body = co_await read_body(parser, most);
        body_read = body.has_value();
        co_return body;
    };
    bool keep_alive = message.keep_alive();
    auto reply = co_await answer_http(m_services, request);

    http::response<http::string_body> response;
    response.result(reply.status);
    response.set(http::field::date, http_date());
    if (!reply.content_range.empty())
        response.set(http::field::content_range, reply.content_range);
    response.body() = std::move(reply.body);
    response.keep_alive(keep_alive && body_read);
    response.prepare_payload();
    m_stream.expires_after(std::chrono::milliseconds(m_services.limits.idle_ms));
    auto [error, size] = co_await http::async_write(m_stream, response, result);
    co_return !error && response.keep_alive();
}

asio::awaitable<std::optional<std::string>> HttpConnection::read_body(Parser& parser, std::size_t most) {
    if (parser.content_length().value_or(0) > most)
        co_return std::nullopt;
    http::request_parser<http::string_body> whole(std::move(parser));
    whole.body_limit(most); // For a body of unknown length.
    while (!whole.is_done()) {
        // Slow clients can take as long as they need, provided that something keeps arriving.
        m_stream.expires_after(std::chrono::milliseconds(m_services.limits.idle_ms));
        if (auto [error, size] = co_await http::async_read_some(m_stream, m_buffer, whole, result); error)
            co_return std::nullopt;
        m_stranger.stay();
    }
    co_return std::move(whole.get().body());
}

/// Closing the connection while the body is still arriving would abort it before the client has seen the
/// answer.
asio::awaitable<void> HttpConnection::linger() {
    boost::system::error_code ignored;
    m_stream.socket().shutdown(tcp::socket::shutdown_send, ignored);
    m_stream.expires_after(std::chrono::seconds(5));
    std::array<char, 16'384> rest{};
    for (;;)
        if (auto [error, size] = co_await m_stream.async_read_some(asio::buffer(rest), result); error)
            co_return;
}

} // namespace

asio::awaitable<void> serve_connection(Services& services, tcp::socket socket,
                                       forwarding::Strangers::Place stranger) {
    HttpConnection connection(services, std::move(socket), std::move(stranger));
    co_await connection.serve();
}

} // namespace velmo::server
