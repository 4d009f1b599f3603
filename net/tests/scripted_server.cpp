#include "net/tests/scripted_server.h"

#include "core/statements.h"
#include "core/verify.h"

#include <fmt/format.h>
#include <openssl/evp.h>

#include <csignal>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <stdexcept>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>

namespace velmo::net {
namespace {

/// The value by which a server proves that it understood the upgrade (RFC 6455).
std::string accept_key(std::string_view request) {
    constexpr std::string_view name = "Sec-WebSocket-Key: ";
    auto start = request.find(name) + name.size();
    std::string key(request.substr(start, request.find("\r\n", start) - start));
    key += "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";

    unsigned char digest[20];
    VERIFY(EVP_Digest(key.data(), key.size(), digest, nullptr, EVP_sha1(), nullptr) == 1);
    unsigned char encoded[29];
    EVP_EncodeBlock(encoded, digest, sizeof digest);
    return reinterpret_cast<char*>(encoded);
}

/// No operation waits longer than five seconds, and small frames are sent immediately.
void set_up(int socket) {
    timeval limit{.tv_sec = 5, .tv_usec = 0};
    setsockopt(socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
    setsockopt(socket, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
    int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

} // namespace

Peer::Peer(Peer&& other) noexcept
    : m_socket(std::exchange(other.m_socket, -1)), m_tls(std::move(other.m_tls)) {}

Peer::~Peer() {
    if (m_socket >= 0)
        close(m_socket);
}

std::string Peer::read_bytes(std::size_t count) {
    std::string bytes(count, '\0');
    for (std::size_t done = 0; done < count;) {
        auto size = m_tls ? SSL_read(m_tls.get(), bytes.data() + done, static_cast<int>(count - done))
                          : recv(m_socket, bytes.data() + done, count - done, 0);
        if (size <= 0)
            throw std::runtime_error(size == 0 ? "the client closed the connection" : "nothing came");
        done += static_cast<std::size_t>(size);
    }
    return bytes;
}

void Peer::write(std::string_view bytes) {
    while (!bytes.empty()) {
        auto size = m_tls ? SSL_write(m_tls.get(), bytes.data(), static_cast<int>(bytes.size()))
                          : ::send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL);
        if (size <= 0)
            throw std::runtime_error("the client takes nothing");
        bytes.remove_prefix(static_cast<std::size_t>(size));
    }
}

bool Peer::start_tls(const Certificate& certificate) {
    std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    SSL_CTX_use_certificate(context.get(), certificate.x509.get());
    SSL_CTX_use_PrivateKey(context.get(), certificate.key.get());
    m_tls.reset(SSL_new(context.get()));
    SSL_set_fd(m_tls.get(), m_socket);
    return SSL_accept(m_tls.get()) == 1;
}

std::string Peer::read_head() {
    std::string request;
    while (!request.ends_with("\r\n\r\n"))
        request += read_bytes(1);
    return request;
}

std::string Peer::upgrade() {
    auto request = read_head();
    write(fmt::format("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
                      "Sec-WebSocket-Accept: {}\r\n\r\n",
                      accept_key(request)));
    return request;
}

Peer::Message Peer::read() {
    auto head = read_bytes(2);
    auto opcode = static_cast<Opcode>(head[0] & 0x0f);
    std::size_t size = head[1] & 0x7f;
    if (size >= 126) {
        std::size_t digits = size == 126 ? 2 : 8;
        size = 0;
        for (unsigned char digit : read_bytes(digits))
            size = size << 8 | digit;
    }
    auto mask = read_bytes(4);
    auto payload = read_bytes(size);
    for (std::size_t i = 0; i < size; ++i)
        payload[i] ^= mask[i % 4];
    return {opcode, std::move(payload)};
}

json::Object Peer::read_frame() {
    for (;;) {
        auto message = read();
        auto frame = json::parse_object(message.payload);
        if (message.opcode != Text || !frame)
            throw std::runtime_error("not a frame: " + message.payload);
        if (frame->text("t") != "ping")
            return std::move(*frame);
    }
}

bool Peer::ended() {
    char byte = 0;
    while (auto size = recv(m_socket, &byte, 1, 0)) {
        if (size < 0)
            return errno == ECONNRESET;
    }
    return true;
}

std::string Peer::encode(Opcode opcode, std::string_view payload, bool last) {
    std::string frame{static_cast<char>(opcode | (last ? 0x80 : 0))};
    if (payload.size() < 126) {
        frame += static_cast<char>(payload.size());
    } else {
        bool is_short = payload.size() < 65'536;
        frame += is_short ? '\x7e' : '\x7f';
        for (int shift = is_short ? 8 : 56; shift >= 0; shift -= 8)
            frame += static_cast<char>(payload.size() >> shift);
    }
    return frame.append(payload);
}

void Peer::log_in(std::string_view ready) {
    send(R"({"t":"hello","nonce":"once"})");
    auto auth = read_frame();
    StatementProof proof{std::string(auth.text("pub").value_or("")),
                         std::string(auth.text("sig").value_or(""))};
    if (auth.text("t") != "auth" || !verify_statement(proof, auth_statement("once")))
        throw std::runtime_error("no valid proof: " + json::write(auth));
    send(ready);
}

ScriptedServer::ScriptedServer() : m_listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    std::signal(SIGPIPE, SIG_IGN); // OpenSSL writes to closed connections
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    auto* plain = reinterpret_cast<sockaddr*>(&address);
    VERIFY(bind(m_listener, plain, size) == 0 && listen(m_listener, 100) == 0);
    VERIFY(getsockname(m_listener, plain, &size) == 0);
    m_port = ntohs(address.sin_port);
    set_up(m_listener);
}

ScriptedServer::~ScriptedServer() { close(m_listener); }

std::string ScriptedServer::url(std::string_view scheme, std::string_view host) const {
    return fmt::format("{}://{}:{}/ws", scheme, host, m_port);
}

Peer ScriptedServer::accept() {
    int socket = accept4(m_listener, nullptr, nullptr, SOCK_CLOEXEC);
    if (socket < 0)
        throw std::runtime_error("the client doesn't connect");
    set_up(socket);
    return Peer(socket);
}

void ScriptedServer::stop() { shutdown(m_listener, SHUT_RDWR); }

Peer ScriptedServer::accept_open() {
    auto peer = accept();
    peer.upgrade();
    return peer;
}

} // namespace velmo::net
