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

http::response<http::string_body> answer(const http::request<http::empty_body>& request) {
    http::response<http::string_body> response;
    response.result(request.target() == "/healthz" ? http::status::ok : http::status::not_found);
    response.set(http::field::date, http_date());
    response.prepare_payload();
    return response;
}

asio::awaitable<void> serve(Services& services, tcp::socket socket) {
    beast::tcp_stream stream(std::move(socket));
    Visit visit(services.visits, [&] {
        boost::system::error_code ignored;
        stream.socket().shutdown(tcp::socket::shutdown_both, ignored);
    });
    beast::flat_buffer buffer;
    for (;;) {
        http::request_parser<http::empty_body> parser;
        stream.expires_after(std::chrono::milliseconds(services.limits.idle_ms));
        if (auto [error, size] = co_await http::async_read_header(stream, buffer, parser, result); error)
            co_return;
        if (beast::websocket::is_upgrade(parser.get()) && parser.get().target() == "/ws") {
            stream.expires_never();
            co_await serve_web_socket(services, stream.release_socket(), parser.release());
            co_return;
        }
        auto response = answer(parser.get());
        response.keep_alive(parser.get().keep_alive() && parser.is_done());
        if (auto [error, size] = co_await http::async_write(stream, response, result); error)
            co_return;
        if (!response.keep_alive())
            co_return;
    }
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
