#pragma once
#include "core/json.h"
#include "net/tests/certificate.h"

#include <cstdint>
#include <string>

namespace velmo::net {

/// The server's end of one client connection. Its calls block, so that a test reads like the conversation. If
/// the client doesn't send what is expected within five seconds, an exception ends the test.
class Peer {
public:
    enum Opcode : std::uint8_t { Continued = 0, Text = 1, Binary = 2, Close = 8, Ping = 9, Pong = 10 };
    struct Message {
        Opcode opcode;
        std::string payload;
    };

    explicit Peer(int socket) : m_socket(socket) {}
    ~Peer();
    Peer(Peer&& other) noexcept;

    /// Returns whether the client accepts the certificate. Everything after this is encrypted.
    bool start_tls(const Certificate& certificate);
    /// The next HTTP request up to its body.
    std::string read_head();
    /// Answers the client's upgrade request and returns it.
    std::string upgrade();

    /// Reads part of a message.
    std::string read_bytes(std::size_t count);
    Message read();
    /// The next message that isn't a ping, as a JSON object.
    json::Object read_frame();
    /// Whether the client closed the connection, after reading everything that it still sent.
    bool ended();

    void send(std::string_view text) { write(encode(Text, text)); }
    /// Sends raw bytes, whether or not they form a whole message.
    void write(std::string_view bytes);
    static std::string encode(Opcode opcode, std::string_view payload, bool last = true);

    /// Greets the client, checks its proof and accepts it.
    void log_in(std::string_view ready = R"({"t":"ready","account":"a"})");

private:
    int m_socket;
    std::unique_ptr<SSL, decltype(&SSL_free)> m_tls{nullptr, SSL_free};
};

/// A server for one client at a time that does only what the test tells it to.
class ScriptedServer {
public:
    ScriptedServer();
    ~ScriptedServer();
    ScriptedServer(const ScriptedServer&) = delete;

    std::string url(std::string_view scheme = "ws", std::string_view host = "127.0.0.1") const;

    /// Waits for the next connection, before its first byte.
    Peer accept();
    /// Waits for the next connection and upgrades it, ready for messages.
    Peer accept_open();
    /// Ends all waiting for connections, now and later. Can be called from any thread.
    void stop();

private:
    int m_listener;
    std::uint16_t m_port = 0;
};

} // namespace velmo::net
