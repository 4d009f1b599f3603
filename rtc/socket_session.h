#pragma once
#include "net/queue.h"
#include "net/web_socket.h"

#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/strand.hpp>

namespace velmo::net {
class KeepAlive;
} // namespace velmo::net

namespace velmo::rtc {

/// One WebSocket connection to a server, on a strand of its own. It ends once and never connects again.
class SocketSession : public std::enable_shared_from_this<SocketSession> {
public:
    virtual ~SocketSession() = default;

    void start();
    /// Ends at once, and tells nobody.
    void give_up();
    /// A message that isn't empty. Dropped when the connection has ended.
    void send(std::string message) { m_outgoing.push(std::move(message)); }
    /// Takes its leave after whatever was sent before.
    void close() { m_outgoing.push({}); }

protected:
    SocketSession(const net::asio::any_io_executor& executor, std::string url, LinkSettings settings,
                  net::WebSocket::Options options = {});

    // On the strand:
    virtual void connecting() {}
    virtual void take(std::string message) = 0;
    /// The text is empty for an orderly end.
    virtual void ended(const net::WebSocket::Failure& end) = 0;

private:
    net::asio::awaitable<void> run();
    net::asio::awaitable<std::string> receive(net::WebSocket& socket);
    net::asio::awaitable<std::string> send_all(net::WebSocket& socket, net::KeepAlive& keep_alive);
    net::asio::awaitable<std::string> ask_after_interruptions(const net::WebSocket& socket,
                                                              net::KeepAlive& keep_alive);

    const net::asio::strand<net::asio::any_io_executor> m_strand;
    net::asio::cancellation_signal m_stop; ///< emitted on the strand only
    bool m_given_up = false;               ///< the same

    const std::string m_url;
    const LinkSettings m_settings;
    const net::WebSocket::Options m_options;
    net::Queue<std::string> m_outgoing; ///< an empty message is the farewell
};

} // namespace velmo::rtc
