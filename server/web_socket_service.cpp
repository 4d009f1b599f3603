#include "server/web_socket_service.h"

#include "server/media/plain_address.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>

#include <deque>
#include <netinet/tcp.h>
#include <optional>

namespace velmo::server {

namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using asio::ip::tcp;
using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr auto result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t buffer_kept = 65'536;
/// A client that leaves more than this unread won't catch up any more.
constexpr std::size_t most_unread = 8'000'000;
/// Many together could fill the memory. Beyond this, nobody may leave much.
constexpr std::size_t most_unread_by_all = 256'000'000;
constexpr std::size_t most_unread_in_need = 100'000;

/// Spreads the frames of one client over time, so that a flood only affects that client. One second's worth
/// can be processed at once.
class Pace {
public:
    /// How long to wait before reading the next frame.
    milliseconds next_pause(std::int64_t per_second) {
        auto frame =
            std::chrono::nanoseconds(std::chrono::seconds(1)) / std::max<std::int64_t>(per_second, 1);
        auto now = Clock::now();
        m_next = std::max(m_next, now - std::chrono::seconds(1)) + frame;
        return std::chrono::ceil<milliseconds>(m_next - now);
    }

private:
    Clock::time_point m_next{};
};

/// How long the socket hasn't received anything, according to the kernel.
milliseconds silence_of(tcp::socket& socket) {
    tcp_info info{};
    socklen_t size = sizeof(info);
    if (getsockopt(socket.native_handle(), IPPROTO_TCP, TCP_INFO, &info, &size) != 0)
        return milliseconds(0);
    return milliseconds(info.tcpi_last_data_recv);
}

/// A client's WebSocket. It exists as long as serve() runs, which ends when nothing is left to do.
class WebSocket final : public Connection {
public:
    WebSocket(Services& services, tcp::socket socket, forwarding::Strangers::Place stranger)
        : m_services(services), m_stranger(std::move(stranger)), m_stream(std::move(socket)),
          m_work(services.executor), m_pause(services.executor), m_check(services.executor) {}
    ~WebSocket() override { m_services.unread -= m_backlog; }

    asio::awaitable<void> serve(beast::http::request<beast::http::empty_body> upgrade);

    void send_text(std::string frame) override;
    std::string own_address() const override;
    std::size_t backlog() const override { return m_backlog; }
    void close() override { leave_open(State::Closing); }
    void abandon() override { leave_open(State::Abandoned); }
    void cut() override;

private:
    enum class State {
        Open,
        Closing,   ///< everything queued is still sent, followed by a closing message
        Abandoned, ///< nothing is sent any more, but the client's socket stays open
        Over,
    };

    asio::awaitable<void> read();
    asio::awaitable<void> write();
    asio::awaitable<bool> write_next();
    asio::awaitable<void> watch();
    bool has_lost_client();
    void leave_open(State state);

    Services& m_services;
    forwarding::Strangers::Place m_stranger; ///< until they have signed in
    beast::websocket::stream<tcp::socket> m_stream;
    State m_state = State::Open;
    std::optional<Client> m_client;
    Clock::time_point m_opened = Clock::now();

    struct Outgoing {
        std::string text;
        Clock::time_point due;
    };
    std::deque<Outgoing> m_queue;
    std::size_t m_backlog = 0;
    Clock::time_point m_writing_since = Clock::time_point::max();

    // Cancelling a timer wakes up whoever is waiting for it.
    asio::steady_timer m_work;  ///< the writer waits here for something to do
    asio::steady_timer m_pause; ///< the reader waits here if the client is too fast
    asio::steady_timer m_check;
};

asio::awaitable<void> WebSocket::serve(beast::http::request<beast::http::empty_body> upgrade) {
    Visit visit(m_services.visits, [this] { cut(); });
    // Beast's own idle timeout would require pings from our side. It still limits the handshakes at both
    // ends.
    m_stream.set_option({std::chrono::seconds(5), beast::websocket::stream_base::none(), false});
    m_stream.read_message_max(largest_frame);
    m_stream.text(true);
    if (auto [error] = co_await m_stream.async_accept(upgrade, result); error)
        co_return;

    using namespace asio::experimental::awaitable_operators;
    m_client.emplace(m_services, *this);
    co_await (read() && write() && watch());
}

void WebSocket::send_text(std::string frame) {
    if (m_state != State::Open)
        return;
    m_backlog += frame.size();
    m_services.unread += frame.size();
    m_queue.emplace_back(std::move(frame), Clock::now() + m_services.faults.delay);
    m_work.cancel();
    if (m_backlog > (m_services.unread > most_unread_by_all ? most_unread_in_need : most_unread))
        cut();
}

std::string WebSocket::own_address() const {
    boost::system::error_code ignored;
    return plain_address(m_stream.next_layer().local_endpoint(ignored).address());
}

void WebSocket::leave_open(State state) {
    if (m_state != State::Open)
        return;
    m_state = state;
    m_work.cancel();
}

void WebSocket::cut() {
    m_state = State::Over;
    boost::system::error_code ignored;
    m_stream.next_layer().shutdown(tcp::socket::shutdown_both, ignored);
    m_work.cancel();
    m_pause.cancel();
    m_check.cancel();
}

asio::awaitable<void> WebSocket::read() {
    Pace pace;
    beast::flat_buffer buffer;
    for (;;) {
        if (auto [error, size] = co_await m_stream.async_read(buffer, result); error)
            break;
        auto message = buffer.cdata();
        if (m_state == State::Open) {
            m_client->receive({static_cast<const char*>(message.data()), message.size()});
            if (m_client->has_signed_in())
                m_stranger.leave();
        }
        buffer.clear();
        if (buffer.capacity() > buffer_kept)
            buffer.shrink_to_fit();
        if (auto wait = pace.next_pause(m_services.limits.frames_per_second); wait.count() > 0) {
            m_pause.expires_after(wait);
            co_await m_pause.async_wait(result);
        }
    }
    cut();
}

/// This also disconnects the client, but never while a write is in progress.
asio::awaitable<void> WebSocket::write() {
    for (;;) {
        if (m_state != State::Open)
            m_client.reset();
        if (m_state == State::Over)
            co_return;
        bool idle = m_queue.empty() || m_state == State::Abandoned;
        if (idle && m_state == State::Closing)
            break;
        if (idle || m_queue.front().due > Clock::now()) {
            m_work.expires_at(idle ? Clock::time_point::max() : m_queue.front().due);
            co_await m_work.async_wait(result);
        } else if (!co_await write_next()) {
            cut();
        }
    }
    co_await m_stream.async_close(beast::websocket::close_code::normal, result);
    cut();
}

asio::awaitable<bool> WebSocket::write_next() {
    const auto& text = m_queue.front().text;
    m_writing_since = Clock::now();
    auto [error, size] = co_await m_stream.async_write(asio::buffer(text), result);
    m_writing_since = Clock::time_point::max();
    m_backlog -= text.size();
    m_services.unread -= text.size();
    m_queue.pop_front();
    if (!error && m_queue.empty() && m_state == State::Open)
        m_client->caught_up();
    co_return !error;
}

asio::awaitable<void> WebSocket::watch() {
    while (m_state != State::Over) {
        auto patience = std::min(m_services.limits.idle_ms, m_services.limits.sign_in_ms);
        m_check.expires_after(milliseconds(patience / 4 + 1));
        co_await m_check.async_wait(result);
        if (has_lost_client())
            cut();
    }
}

bool WebSocket::has_lost_client() {
    auto now = Clock::now();
    auto idle = milliseconds(m_services.limits.idle_ms);
    if (m_client && !m_client->has_signed_in() && now - m_opened > milliseconds(m_services.limits.sign_in_ms))
        return true;
    bool takes_nothing = m_writing_since < now && now - m_writing_since > idle;
    return takes_nothing || silence_of(m_stream.next_layer()) > idle;
}

} // namespace

asio::awaitable<void> serve_web_socket(Services& services, tcp::socket socket,
                                       beast::http::request<beast::http::empty_body> upgrade,
                                       forwarding::Strangers::Place stranger) {
    // Allocated on the heap, because as part of the coroutine it would have to be movable.
    auto web_socket = std::make_unique<WebSocket>(services, std::move(socket), std::move(stranger));
    co_await web_socket->serve(std::move(upgrade));
}

} // namespace velmo::server
