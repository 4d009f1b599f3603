#pragma once
#include "net/link_settings.h"
#include "net/server_address.h"
#include "net/tasks.h"
#include "net/tls.h"

#include <cstdint>
#include <memory>

namespace velmo::net {

/// An open WebSocket connection on the client's side. It belongs to one strand, where one coroutine may read
/// while another one writes. Cancelling a call closes the connection.
class WebSocket {
public:
    /// The largest incoming message. A longer one ends the connection.
    static constexpr std::size_t largest_message = 1'048'576;

    enum class Messages : std::uint8_t { Text, Binary };
    struct Options {
        Messages messages = Messages::Text; ///< the type of outgoing messages
        std::string token{};                ///< identifies the client to the server ("Bearer"); may be empty
    };

    struct Failure {
        std::string why;      ///< a text for the log
        bool refused = false; ///< the server is reachable, but refuses the connection
    };

    /// Uses encryption if a TLS configuration is given.
    static asio::awaitable<std::expected<WebSocket, Failure>>
    connect(ServerUrl url, std::shared_ptr<TlsConfig> tls, Options options);
    ~WebSocket();
    WebSocket(WebSocket&&) noexcept;

    /// Why no further message will arrive: an error, or an orderly end, for which the text is empty.
    struct End {
        std::string error;
    };
    /// The next message, text or binary.
    asio::awaitable<std::expected<std::string, End>> read();

    /// Sends a message; returns false if the connection is lost.
    asio::awaitable<bool> write(std::string message);

    /// Sends a ping; returns false if the connection is lost. Counts as a write.
    asio::awaitable<bool> ping();

    /// Ends the connection in order and waits for the other side to confirm; returns false if it doesn't.
    asio::awaitable<bool> close();

    /// The number of bytes received on the wire so far, including those of incomplete messages.
    std::uint64_t bytes_received() const;

private:
    class Connection;
    explicit WebSocket(std::unique_ptr<Connection> connection);
    std::unique_ptr<Connection> m_connection;
};

/// Connects to a server's full address within the time that the settings allow.
asio::awaitable<std::expected<WebSocket, WebSocket::Failure>>
connect(std::string address, LinkSettings settings, WebSocket::Options options = {});

} // namespace velmo::net
