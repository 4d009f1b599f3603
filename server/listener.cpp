#include "server/listener.h"

#include "server/web_socket.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/steady_timer.hpp>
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

std::string http_date() {
    std::time_t now = std::time(nullptr);
    std::tm utc{};
    gmtime_r(&now, &utc);
    std::array<char, 40> text{};
    std::strftime(text.data(), text.size(), "%a, %d %b %Y %H:%M:%S GMT", &utc);
    return text.data();
}

using Parser = http::request_parser<http::empty_body>;

/// One HTTP connection, until it ends or becomes a WebSocket.
class HttpConnection {
public:
    HttpConnection(Services& services, tcp::socket socket)
        : m_services(services), m_stream(std::move(socket)) {}

    asio::awaitable<void> serve();

private:
    asio::awaitable<bool> answer(Parser& parser);
    asio::awaitable<std::optional<std::string>> read_body(Parser& parser, std::size_t most);
    asio::awaitable<void> linger();

    Services& m_services;
    beast::tcp_stream m_stream;
    beast::flat_buffer m_buffer;
};

asio::awaitable<void> HttpConnection::serve() {
    Visit visit(m_services.visits, [this] {
        boost::system::error_code ignored;
        m_stream.socket().shutdown(tcp::socket::shutdown_both, ignored);
    });
    for (;;) {
        Parser parser;
        parser.body_limit(boost::none); // Whoever wants the body sets one.
        m_stream.expires_after(std::chrono::milliseconds(m_services.limits.idle_ms));
        if (auto [error, size] = co_await http::async_read_header(m_stream, m_buffer, parser, result); error)
            co_return;
        if (beast::websocket::is_upgrade(parser.get()) && parser.get().target() == "/ws") {
            m_stream.expires_never();
            co_return co_await serve_web_socket(m_services, m_stream.release_socket(), parser.release());
        }
        if (!co_await answer(parser))
            co_return co_await linger();
    }
}

/// False when the connection can't be used again.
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
    whole.body_limit(most); // For a body that comes without its length.
    m_stream.expires_after(std::chrono::milliseconds(m_services.limits.idle_ms));
    auto [error, size] = co_await http::async_read(m_stream, m_buffer, whole, result);
    if (error)
        co_return std::nullopt;
    co_return std::move(whole.get().body());
}

/// Closing with a body half read would tear down the connection before the client has seen its answer.
asio::awaitable<void> HttpConnection::linger() {
    boost::system::error_code ignored;
    m_stream.socket().shutdown(tcp::socket::shutdown_send, ignored);
    m_stream.expires_after(std::chrono::seconds(5));
    std::array<char, 16 * 1024> rest{};
    for (;;)
        if (auto [error, size] = co_await m_stream.async_read_some(asio::buffer(rest), result); error)
            co_return;
}

asio::awaitable<void> serve(Services& services, tcp::socket socket) {
    HttpConnection connection(services, std::move(socket));
    co_await connection.serve();
}

} // namespace

std::expected<Listener, std::string> Listener::open(Services& services, const std::string& address,
                                                    std::uint16_t port) {
    boost::system::error_code error;
    auto ip = asio::ip::make_address(address, error);
    if (error)
        return std::unexpected(address + " isn't an address");
    tcp::endpoint endpoint(ip, port);
    tcp::acceptor acceptor(services.executor);
    acceptor.open(endpoint.protocol(), error);
    if (!error)
        acceptor.set_option(tcp::acceptor::reuse_address(true), error);
    if (!error)
        acceptor.bind(endpoint, error);
    if (!error)
        acceptor.listen(asio::socket_base::max_listen_connections, error);
    if (error)
        return std::unexpected(address + ":" + std::to_string(port) + ": " + error.message());
    port = acceptor.local_endpoint(error).port();
    return Listener(services, std::move(acceptor), port);
}

void Listener::start() {
    auto accept = [this] -> asio::awaitable<void> {
        asio::steady_timer pause(m_services.executor);
        while (m_acceptor.is_open()) {
            auto [error, socket] = co_await m_acceptor.async_accept(result);
            if (!error) {
                boost::system::error_code ignored;
                socket.set_option(tcp::no_delay(true), ignored);
                asio::co_spawn(m_services.executor, serve(m_services, std::move(socket)), asio::detached);
            } else if (m_acceptor.is_open()) {
                // Out of file descriptors, most likely: asking again at once would only burn time.
                pause.expires_after(std::chrono::milliseconds(100));
                co_await pause.async_wait(result);
            }
        }
    };
    asio::co_spawn(m_services.executor, std::move(accept), asio::detached);
}

void Listener::stop() {
    boost::system::error_code ignored;
    m_acceptor.close(ignored);
}

} // namespace velmo::server
