#include "net/link_session.h"

#include "core/log.h"
#include "net/interruptions.h"

#include <algorithm>

namespace velmo::net {
namespace {

/// How much data may queue up for the messenger, or for a server that doesn't accept what it asked for.
constexpr std::size_t most_waiting = 64 << 20;

} // namespace

Clock::time_point SendRate::ready_at(Clock::time_point now) {
    std::chrono::duration<double> passed = now - m_refilled;
    m_tokens = std::min(burst, m_tokens + passed.count() * per_second);
    m_refilled = now;
    std::chrono::duration<double> missing(std::max(0.0, 1 - m_tokens) / per_second);
    return now + std::chrono::ceil<Clock::duration>(missing);
}

LinkSession::LinkSession(Link& link, const Link::Run& run, WebSocket socket, const LinkTimes& times)
    : m_link(link), m_run(run), m_socket(std::move(socket)), m_times(times),
      m_outgoing(link.open_session(run)), m_keep_alive(times, Clock::now()), m_rate(Clock::now()) {}

asio::awaitable<bool> LinkSession::live() {
    using namespace asio::experimental::awaitable_operators;
    if (m_outgoing)
        co_await (receive() || send() || ask_after_interruptions());
    co_return m_accepted;
}

asio::awaitable<void> LinkSession::receive() {
    while (m_outgoing->size() < most_waiting) {
        auto message = co_await m_socket.read();
        if (!message) {
            if (!message.error().error.empty())
                log::debug("velmo_net", "socket: {}", message.error().error);
            co_return;
        }
        if (m_keep_alive.heard())
            m_outgoing->end_wait(); // it may be waiting for nothing but that deadline
        if (m_link.receive(m_run, *message))
            m_accepted = true;
        co_await make_room();
    }
    log::debug("velmo_net", "socket: the server asks for more than it takes");
}

/// Stops reading while the messenger is busy: what it can't process yet stays on the server.
asio::awaitable<void> LinkSession::make_room() {
    while (m_link.events().size() > most_waiting) {
        m_keep_alive.heard(); // we caused the delay, not the server
        co_await sleep_for(std::chrono::milliseconds(20));
    }
}

asio::awaitable<void> LinkSession::ask_after_interruptions() {
    for (Interruptions interruptions(co_await asio::this_coro::executor);;) {
        co_await interruptions.next();
        m_keep_alive.doubt(Clock::now(), m_socket.bytes_received());
        m_outgoing->end_wait();
    }
}

asio::awaitable<void> LinkSession::send() {
    while (co_await stay_alive()) {
        auto now = Clock::now();
        if (auto ready = m_rate.ready_at(now); ready > now) {
            co_await sleep_until(std::min(ready, m_keep_alive.next()));
        } else if (auto frame = co_await m_outgoing->pop_until(m_keep_alive.next())) {
            m_rate.spend();
            if (!co_await write(std::move(*frame), KeepAlive::Sent::Frame))
                co_return;
        }
    }
}

/// Sends a ping when it is time. Returns false if the connection is lost.
asio::awaitable<bool> LinkSession::stay_alive() {
    switch (m_keep_alive.due(Clock::now(), m_socket.bytes_received())) {
    case KeepAlive::Step::Wait:
        co_return true;
    case KeepAlive::Step::Ping:
        co_return co_await write(R"({"t":"ping"})", KeepAlive::Sent::Ping);
    case KeepAlive::Step::GiveUp:
        log::debug("velmo_net", "socket: no answer to a ping");
        co_await within(m_times.farewell, m_socket.close());
        co_return false;
    }
}

asio::awaitable<bool> LinkSession::write(std::string frame, KeepAlive::Sent what) {
    auto received = m_socket.bytes_received();
    if (!(co_await within(m_times.write, m_socket.write(std::move(frame)))).value_or(false))
        co_return false;
    m_keep_alive.sent(what, Clock::now(), received);
    if (m_socket.bytes_received() > received)
        m_keep_alive.heard();
    co_return true;
}

} // namespace velmo::net
