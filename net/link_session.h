#pragma once
#include "net/keep_alive.h"
#include "net/link.h"
#include "net/web_socket.h"

namespace velmo::net {

/// Lets short bursts of frames through immediately and spreads longer ones over time.
class SendRate {
public:
    explicit SendRate(Clock::time_point now) : m_refilled(now) {}

    /// When the next frame may be sent.
    Clock::time_point ready_at(Clock::time_point now);
    void spend() { m_tokens -= 1; }

private:
    static constexpr double burst = 30;
    static constexpr double per_second = 60;

    double m_tokens = burst;
    Clock::time_point m_refilled;
};

/// The lifetime of one open connection to the account server.
class LinkSession {
public:
    LinkSession(Link& link, const Link::Run& run, WebSocket socket, const LinkTimes& times);

    /// Returns when the connection has ended, and whether the server had accepted the session.
    asio::awaitable<bool> live();

private:
    asio::awaitable<void> receive();
    asio::awaitable<void> send();
    asio::awaitable<bool> stay_alive();
    asio::awaitable<bool> write(std::string frame, KeepAlive::Sent what);
    asio::awaitable<void> make_room();
    asio::awaitable<void> ask_after_interruptions();

    Link& m_link;
    const Link::Run& m_run;
    WebSocket m_socket;
    const LinkTimes m_times;
    std::shared_ptr<Link::Outgoing> m_outgoing;
    KeepAlive m_keep_alive;
    SendRate m_rate;
    bool m_accepted = false;
};

} // namespace velmo::net
