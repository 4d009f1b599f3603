#include "rtc/socket_session.h"

#include "net/interruptions.h"
#include "net/keep_alive.h"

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
        // An abandoned session ends with an exception, like every cancelled coroutine.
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
    KeepAlive keep_alive(m_settings.times, Clock::now());
    if (socket)
        end.why = std::visit([](std::string text) { return text; },
                             co_await (receive(*socket) || send_all(*socket, keep_alive) ||
                                       ask_after_interruptions(*socket, keep_alive)));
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
        on(std::move(*message));
    }
}

asio::awaitable<std::string> SocketSession::send_all(WebSocket& socket, KeepAlive& keep_alive) {
    const auto& times = m_settings.times;
    for (;;) {
        const auto step = keep_alive.due(Clock::now(), socket.bytes_received());
        if (step == KeepAlive::Step::GiveUp)
            co_return "no answer to a ping";
        if (step == KeepAlive::Step::Ping) {
            const auto received = socket.bytes_received();
            if (!(co_await within(times.write, socket.ping())).value_or(false))
                co_return "can't send";
            keep_alive.sent(KeepAlive::Sent::Ping, Clock::now(), received);
        } else if (const auto message = co_await m_outgoing.pop_until(keep_alive.next())) {
            if (message->empty()) {
                co_await within(times.farewell, socket.close());
                co_return "";
            }
            if (!(co_await within(times.write, socket.write(*message))).value_or(false))
                co_return "can't send";
        }
    }
}

asio::awaitable<std::string> SocketSession::ask_after_interruptions(const WebSocket& socket,
                                                                    KeepAlive& keep_alive) {
    for (Interruptions interruptions(co_await asio::this_coro::executor);;) {
        co_await interruptions.next();
        keep_alive.doubt(Clock::now(), socket.bytes_received());
        m_outgoing.end_wait();
    }
}

} // namespace velmo::rtc
