#include "net/web_socket.h"

#include "net/stream.h"

#include <boost/beast/websocket.hpp>

namespace velmo::net {

namespace beast = boost::beast;
namespace websocket = beast::websocket;

// Beast calls this to close the underlying stream when a connection ends.
void beast_close_socket(Stream& stream) { stream.close(); }
void teardown(beast::role_type, Stream& stream, error_code&) { stream.close(); }
template <class Handler> void async_teardown(beast::role_type, Stream& stream, Handler&& handler) {
    stream.close();
    asio::post(stream.get_executor(),
               [handler = std::forward<Handler>(handler)]() mutable { std::move(handler)(error_code()); });
}

class WebSocket::Connection {
public:
    Connection(Stream stream, const Options& options) : m_socket(std::move(stream)) {
        // No time limits here: the user of the connection watches over it.
        m_socket.set_option({websocket::stream_base::none(), websocket::stream_base::none(), false});
        m_socket.read_message_max(largest_message);
        m_socket.auto_fragment(false);
        m_socket.write_buffer_bytes(buffer_size);
        m_socket.binary(options.messages == Messages::Binary);
        if (!options.token.empty())
            m_socket.set_option(websocket::stream_base::decorator([token = options.token](auto& request) {
                request.set(beast::http::field::authorization, "Bearer " + token);
            }));
    }

    /// Starts an operation and awaits its results.
    template <class Signature, class Start> auto run(Start start) {
        return closing_when_cancelled<Signature>([this] { stream().close(); }, std::move(start));
    }

    Stream& stream() { return m_socket.next_layer(); }
    auto& socket() { return m_socket; }

private:
    static constexpr std::size_t buffer_size = 131'072;

    websocket::stream<Stream, false> m_socket;
};

WebSocket::WebSocket(std::unique_ptr<Connection> connection) : m_connection(std::move(connection)) {}
WebSocket::~WebSocket() = default;
WebSocket::WebSocket(WebSocket&&) noexcept = default;

asio::awaitable<std::expected<WebSocket, WebSocket::Failure>>
WebSocket::connect(ServerUrl url, std::shared_ptr<TlsConfig> tls, Options options) {
    auto stream = co_await Stream::connect(url.host, url.port, std::move(tls));
    if (!stream)
        co_return std::unexpected(Failure{std::move(stream).error()});

    auto connection = std::make_unique<Connection>(std::move(*stream), options);
    auto [error] = co_await connection->run<void(error_code)>([&](auto handler) {
        connection->socket().async_handshake(url.authority, url.target, std::move(handler));
    });
    if (error)
        co_return std::unexpected(Failure{error.message(), error == websocket::error::upgrade_declined});
    co_return WebSocket(std::move(connection));
}

asio::awaitable<std::expected<std::string, WebSocket::End>> WebSocket::read() {
    std::string message;
    asio::dynamic_string_buffer buffer(message);
    auto [error, size] = co_await m_connection->run<void(error_code, std::size_t)>(
        [&](auto handler) { m_connection->socket().async_read(buffer, std::move(handler)); });
    if (!error)
        co_return message;
    bool in_order = error == websocket::error::closed || error == asio::error::eof ||
                    error == asio::error::operation_aborted;
    co_return std::unexpected(End{in_order ? std::string() : error.message()});
}

asio::awaitable<bool> WebSocket::write(std::string message) {
    auto [error, size] = co_await m_connection->run<void(error_code, std::size_t)>(
        [&](auto handler) { m_connection->socket().async_write(asio::buffer(message), std::move(handler)); });
    co_return !error;
}

asio::awaitable<bool> WebSocket::ping() {
    auto [error] = co_await m_connection->run<void(error_code)>(
        [&](auto handler) { m_connection->socket().async_ping({}, std::move(handler)); });
    co_return !error;
}

asio::awaitable<bool> WebSocket::close() {
    auto [error] = co_await m_connection->run<void(error_code)>([&](auto handler) {
        m_connection->socket().async_close(websocket::close_code::normal, std::move(handler));
    });
    co_return !error;
}

std::uint64_t WebSocket::bytes_received() const { return m_connection->stream().bytes_received(); }

asio::awaitable<std::expected<WebSocket, WebSocket::Failure>>
connect(std::string address, LinkSettings settings, WebSocket::Options options) {
    auto url = parse_server_url(address);
    if (!url)
        co_return std::unexpected(WebSocket::Failure{std::move(url).error()});
    auto tls = url->tls ? settings.tls() : nullptr;
    auto socket = co_await within(settings.times.connect,
                                  WebSocket::connect(std::move(*url), std::move(tls), std::move(options)));
    if (!socket)
        co_return std::unexpected(WebSocket::Failure{"timed out"});
    co_return std::move(*socket);
}

} // namespace velmo::net
