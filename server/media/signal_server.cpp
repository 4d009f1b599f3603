#include "server/media/signal_server.h"

#include "core/try.h"
#include "server/media/allowance.h"
#include "server/media/plain_address.h"
#include "server/media/tcp_port.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/string_body.hpp>
#include <boost/beast/http/write.hpp>
#include <boost/beast/websocket/rfc6455.hpp>
#include <boost/beast/websocket/stream.hpp>

#include <deque>

namespace velmo::forwarding {

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
namespace websocket = beast::websocket;
using asio::ip::tcp;

constexpr auto result = asio::as_tuple(asio::use_awaitable);

constexpr auto stranger_patience = 5s;
constexpr std::uint32_t largest_header = 16'384;
constexpr std::size_t largest_request = 1'048'576; ///< a description after a long call
constexpr std::size_t most_unread = 4'000'000;
constexpr auto longest_silence = 30s; ///< members say something every 10 s
constexpr double requests_per_second = 50;

using Request = http::request<http::empty_body>;

/// One connection of a member.
class Session final : public Signal, public std::enable_shared_from_this<Session> {
public:
    explicit Session(tcp::socket socket) : m_stream(std::move(socket)) {}

    asio::awaitable<bool> accept(const Request& upgrade) {
        m_stream.set_option({stranger_patience, longest_silence, false});
        m_stream.read_message_max(largest_request);
        m_stream.binary(true);
        const auto [error] = co_await m_stream.async_accept(upgrade, result);
        co_return !error;
    }

    /// Comes back when the connection has ended.
    asio::awaitable<void> serve(std::shared_ptr<Member> joined) {
        const std::weak_ptr member = joined;
        joined.reset();
        Allowance allowance(requests_per_second);
        asio::steady_timer pause(m_stream.get_executor());
        beast::flat_buffer buffer;
        for (;;) {
            if (const auto [error, size] = co_await m_stream.async_read(buffer, result); error)
                break;
            const auto data = buffer.cdata();
            const auto request =
                protobuf::read<media::Request>({static_cast<const std::uint8_t*>(data.data()), data.size()});
            buffer.clear();
            if (const auto known = member.lock(); known && known->is_on(*this) && request)
                known->receive(*request);
            while (!allowance.spend(1, Clock::now())) {
                pause.expires_after(100ms);
                co_await pause.async_wait(result);
            }
        }
        if (const auto known = member.lock(); known && known->is_on(*this))
            known->lose_signal();
    }

    void send(const media::Response& response) override {
        if (m_is_closing)
            return;
        m_queue.push_back(protobuf::write(response));
        m_unread += m_queue.back().size();
        if (m_unread > most_unread)
            cut();
        else if (m_queue.size() == 1)
            start_writing();
    }

    void close() override {
        if (std::exchange(m_is_closing, true) || !m_queue.empty())
            return;
        start_writing();
    }

    void cut() override {
        m_is_closing = true;
        boost::system::error_code ignored;
        m_stream.next_layer().shutdown(tcp::socket::shutdown_both, ignored);
    }

private:
    void start_writing() {
        asio::co_spawn(m_stream.get_executor(), write(shared_from_this()), asio::detached);
    }

    static asio::awaitable<void> write(std::shared_ptr<Session> self) {
        while (!self->m_queue.empty()) {
            const auto& message = self->m_queue.front();
            if (const auto [error, size] = co_await self->m_stream.async_write(asio::buffer(message), result);
                error)
                co_return self->cut();
            self->m_unread -= message.size();
            self->m_queue.pop_front();
        }
        if (self->m_is_closing)
            co_await self->m_stream.async_close(websocket::close_code::normal, result);
    }

    websocket::stream<tcp::socket> m_stream;
    std::deque<std::string> m_queue;
    std::size_t m_unread = 0;
    bool m_is_closing = false;
};

/// A value from the part of an address behind the question mark, as it stands.
std::string_view parameter(std::string_view target, std::string_view name) {
    auto rest = target.substr(std::min(target.find('?'), target.size()));
    while (!rest.empty()) {
        rest.remove_prefix(1);
        const auto pair = rest.substr(0, rest.find('&'));
        if (pair.starts_with(name) && pair.substr(name.size()).starts_with('='))
            return pair.substr(name.size() + 1);
        rest.remove_prefix(pair.size());
    }
    return {};
}

std::string_view token_of(const Request& request) {
    constexpr std::string_view bearer = "Bearer ";
    const std::string_view header = request[http::field::authorization];
    return header.starts_with(bearer) ? header.substr(bearer.size())
                                      : parameter(request.target(), "access_token");
}

/// Our own address, as the member on the other side of the socket knows it.
std::string address_of(const tcp::socket& socket) {
    boost::system::error_code ignored;
    return plain_address(socket.local_endpoint(ignored).address());
}

asio::awaitable<void> answer(beast::tcp_stream& stream, http::status status, std::string text) {
    http::response<http::string_body> response(status, 11);
    response.set(http::field::access_control_allow_origin, "*"); // for clients in a browser
    response.set(http::field::access_control_allow_headers, "*");
    response.body() = std::move(text);
    response.keep_alive(false);
    response.prepare_payload();
    co_await http::async_write(stream, response, result);
}

asio::awaitable<void> serve(RoomRegistry& registry, tcp::socket socket, Strangers::Place stranger) {
    beast::tcp_stream stream(std::move(socket));
    stream.expires_after(stranger_patience);
    beast::flat_buffer buffer;
    http::request_parser<http::empty_body> parser;
    parser.header_limit(largest_header);
    if (const auto [error, size] = co_await http::async_read_header(stream, buffer, parser, result); error)
        co_return;
    const auto request = parser.release();
    const std::string_view target = request.target();
    const auto path = target.substr(0, target.find('?'));
    const auto token = registry.check(token_of(request));
    if (path == "/")
        co_return co_await answer(stream, http::status::ok, "OK");
    if (path != "/rtc" && path != "/rtc/validate")
        co_return co_await answer(stream, http::status::not_found, "");
    if (!token)
        co_return co_await answer(stream, http::status::unauthorized, "no permission to access the room");
    if (path == "/rtc/validate" || !websocket::is_upgrade(request))
        co_return co_await answer(stream, http::status::ok, "success");

    stream.expires_never();
    auto accepted = stream.release_socket();
    const auto address = address_of(accepted);
    const auto session = std::make_shared<Session>(std::move(accepted));
    if (!co_await session->accept(request))
        co_return;
    stranger.leave();
    if (!registry.check(token_of(request))) // Sent away meanwhile.
        co_return;
    const bool is_back = parameter(target, "reconnect") == "1";
    auto member = is_back ? registry.resume(*token, parameter(target, "sid"), {session, address})
                          : registry.enter(*token, {session, address});
    if (!member) {
        const auto action = is_back ? media::Leave::Action::Rejoin : media::Leave::Action::Disconnect;
        session->send({media::Leave{
            .can_reconnect = is_back, .reason = media::Leave::Reason::StateMismatch, .action = action}});
        session->close();
    }
    co_await session->serve(std::move(member));
}

} // namespace

std::expected<std::unique_ptr<SignalServer>, std::string>
SignalServer::open(const asio::any_io_executor& executor, const asio::ip::address& address,
                   std::uint16_t port, RoomRegistry& registry) {
    auto acceptor = TRY(open_tcp_port(executor, {address, port}));
    boost::system::error_code ignored;
    port = acceptor.local_endpoint(ignored).port();
    return std::unique_ptr<SignalServer>(new SignalServer(std::move(acceptor), port, registry));
}

SignalServer::SignalServer(tcp::acceptor acceptor, std::uint16_t port, RoomRegistry& registry)
    : m_acceptor(std::move(acceptor)), m_port(port), m_registry(registry) {
    asio::co_spawn(m_acceptor.get_executor(), accept(), asio::detached);
}

asio::awaitable<void> SignalServer::accept() {
    asio::steady_timer pause(m_acceptor.get_executor());
    for (;;) {
        auto [error, socket] = co_await m_acceptor.async_accept(result);
        if (error) { // out of file descriptors, most likely
            pause.expires_after(10ms);
            co_await pause.async_wait(result);
            continue;
        }
        boost::system::error_code ignored;
        socket.set_option(tcp::no_delay(true), ignored);
        auto stranger = m_strangers.admit(socket.native_handle());
        asio::co_spawn(m_acceptor.get_executor(), serve(m_registry, std::move(socket), std::move(stranger)),
                       asio::detached);
    }
}

} // namespace velmo::forwarding
