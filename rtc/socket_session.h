#pragma once
#include "net/queue.h"
#include "net/web_socket.h"

#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/strand.hpp>

namespace velmo::net {
class KeepAlive;
} // namespace velmo::net

namespace velmo::rtc {

/// A WebSocket connection to a server on its own strand. Once it has ended, it never reconnects.
class SocketSession : public std::enable_shared_from_this<SocketSession> {
public:
    virtual ~SocketSession() = default;

    void start();
    /// Ends immediately without reporting it.
    void give_up();
    /// The message must not be empty. It is dropped if the connection has ended.
    void send(std::string message) { m_outgoing.push(std::move(message)); }
    /// Ends the connection after everything queued has been sent.
    void close() { m_outgoing.push({}); }

protected:
    SocketSession(const net::asio::any_io_executor& executor, std::string url, LinkSettings settings,
                  net::WebSocket::Options options = {});

    // Called on the strand:
    virtual void connecting() {}
    virtual void on(std::string message) = 0;
    /// For an orderly end, the text is empty.
    virtual void ended(const net::WebSocket::Failure& end) = 0;

private:
    net::asio::awaitable<void> run();
    net::asio::awaitable<std::string> receive(net::WebSocket& socket);
    net::asio::awaitable<std::string> send_all(net::WebSocket& socket, net::KeepAlive& keep_alive);
    net::asio::awaitable<std::string> ask_after_interruptions(const net::WebSocket& socket,
                                                              net::KeepAlive& keep_alive);

    const net::asio::strand<net::asio::any_io_executor> m_strand;
    net::asio::cancellation_signal m_stop; ///< only emitted on the strand
    bool m_given_up = false;               ///< only accessed on the strand

    const std::string m_url;
    const LinkSettings m_settings;
    const net::WebSocket::Options m_options;
    net::Queue<std::string> m_outgoing; ///< an empty message ends the connection
};

} // namespace velmo::rtc
