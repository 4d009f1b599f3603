#include "rtc/socket_session.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/co_spawn.hpp>

namespace velmo::rtc {

using namespace net;

SocketSession::SocketSession(const asio::any_io_executor& executor, std::string url, LinkSettings settings,
                             WebSocket::Options options)
    : m_strand(asio::make_strand(executor)), m_url(std::move(url)), m_settings(std::move(settings)),
      m_options(std::move(options)), m_outgoing(m_strand) {}

void SocketSession::start() {
    asio::post(m_strand, [self = shared_from_this()] {
        // A session that was given up ends by an exception, as all cancelled coroutines do.
        auto finished = [self](const std::exception_ptr& error) {
            if (error && !self->m_given_up)
                std::rethrow_exception(error);
        };
        asio::co_spawn(self->m_strand, self->run(),
                       asio::bind_cancellation_slot(self->m_stop.slot(), finished));
    });
}

void SocketSession::give_up() {
    asio::post(m_strand, [self = shared_from_this()] {
        self->m_given_up = true;
        self->m_stop.emit(asio::cancellation_type::terminal);
    });
}

asio::awaitable<void> SocketSession::run() {
    using namespace asio::experimental::awaitable_operators;
    connecting();
    auto socket = co_await connect(m_url, m_settings, m_options);
    WebSocket::Failure end;
    if (socket)
        end.why = std::visit([](std::string text) { return text; },
                             co_await (receive(*socket) || send_all(*socket)));
    else
        end = std::move(socket).error();
    m_outgoing.close();
    ended(end);
}

asio::awaitable<std::string> SocketSession::receive(WebSocket& socket) {
    for (;;) {
        auto message = co_await socket.read();
        if (!message)
            co_return std::move(message).error().error;
        take(std::move(*message));
    }
}

asio::awaitable<std::string> SocketSession::send_all(WebSocket& socket) {
    const auto& times = m_settings.times;
    std::optional<std::uint64_t> received; // when the last ping left
    for (auto next_ping = Clock::now() + times.ping_every;;) {
        const auto message = co_await m_outgoing.pop_until(next_ping);
        if (message && message->empty()) {
            co_await within(times.farewell, socket.close());
            co_return "";
        }
        if (!message) {
            if (received == socket.bytes_received())
                co_return "no answer to a ping";
            received = socket.bytes_received();
            next_ping += times.ping_every;
        }
        if (!(co_await within(times.write, message ? socket.write(*message) : socket.ping())).value_or(false))
            co_return "can't send";
    }
}

} // namespace velmo::rtc
