#pragma once
#include "net/link_settings.h"
#include "net/server_address.h"
#include "net/tasks.h"
#include "net/tls.h"

#include <cstdint>
#include <memory>

namespace velmo::net {

/// An open WebSocket connection, seen from the client. It belongs to one strand, where one coroutine may read
/// while another one writes. A cancelled call closes it.
class WebSocket {
public:
    /// Messages that come in may be that long. A longer one ends the connection.
    static constexpr std::size_t largest_message = 1'048'576;

    enum class Messages : std::uint8_t { Text, Binary };
    struct Options {
        Messages messages = Messages::Text; ///< those that go out
        std::string token{};                ///< tells the server who asks ("Bearer"); may be empty
    };

    struct Failure {
        std::string why;      ///< a text for the log
        bool refused = false; ///< the server is there, and doesn't let us in
    };

    /// Encrypted when there is a configuration for that.
    static asio::awaitable<std::expected<WebSocket, Failure>>
    connect(ServerUrl url, std::shared_ptr<TlsConfig> tls, Options options);
    ~WebSocket();
    WebSocket(WebSocket&&) noexcept;

    /// Why no further message comes: an error, or an orderly end, which has no text.
    struct End {
        std::string error;
    };
    /// The next message, text or binary.
    asio::awaitable<std::expected<std::string, End>> read();

    /// Sends a message; false when the connection is lost.
    asio::awaitable<bool> write(std::string message);

    /// Asks for a sign of life; false when the connection is lost. Counts as a write.
    asio::awaitable<bool> ping();

    /// Tells the other side that this is the end, and waits for its agreement; false when none comes.
    asio::awaitable<bool> close();

    /// Everything that came off the wire so far, whole messages or not.
    std::uint64_t bytes_received() const;

private:
    class Connection;
    explicit WebSocket(std::unique_ptr<Connection> connection);
    std::unique_ptr<Connection> m_connection;
};

/// Opens a connection to a server's full address, within the time that the settings allow.
asio::awaitable<std::expected<WebSocket, WebSocket::Failure>>
connect(std::string address, LinkSettings settings, WebSocket::Options options = {});

} // namespace velmo::net
