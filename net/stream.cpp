/*
 * Opens a TCP connection to a host and wraps it in a Stream whose reads and writes go to a
 * transport with or without TLS. Stream::connect resolves the host, tries its addresses one after
 * another on one socket and, if a TLS configuration is given, completes the handshake before a
 * Stream exists. Both transports keep their socket inside a CountingSocket, which adds what it
 * receives to the transport's counter before TLS decrypts it. Failures travel as error codes until
 * connect turns them into text.
 */
#include "net/stream.h"

#include "net/resolve.h"

#include <boost/asio/bind_executor.hpp>
#include <boost/asio/ssl.hpp>

#include <fcntl.h>

namespace velmo::net {
namespace {

using asio::ip::tcp;

/// How long one of several addresses may hold up the others. Many networks announce IPv6 but don't deliver.
constexpr auto head_start = std::chrono::seconds(3);

void close_socket(tcp::socket& socket) {
    error_code ignored; // it is closed either way
    socket.close(ignored);
}

/// A socket that counts the bytes it receives.
class CountingSocket {
public:
    using executor_type = asio::any_io_executor;
    using lowest_layer_type = tcp::socket::lowest_layer_type;

    // The counter is kept as a pointer and must outlive this object. Both transports pass the one
    // in their base class, which is constructed before their members and destroyed after them.
    CountingSocket(tcp::socket socket, std::atomic<std::uint64_t>& count)
        : m_socket(std::move(socket)), m_count(&count) {}

    executor_type get_executor() { return m_socket.get_executor(); }
    lowest_layer_type& lowest_layer() { return m_socket.lowest_layer(); }
    const lowest_layer_type& lowest_layer() const { return m_socket.lowest_layer(); }
    tcp::socket& socket() { return m_socket; }

    template <class Buffers, class Token> auto async_read_some(const Buffers& buffers, Token&& token) {
        auto start = [](auto handler, CountingSocket* self, Buffers into) {
            // Executor and cancellation slot are associated with the handler, so they are read
            // before it is moved into the lambda, which has no associations itself. Without
            // binding them again, the handler could run on the wrong executor, and a cancellation
            // wouldn't reach the read.
            auto executor = asio::get_associated_executor(handler, self->get_executor());
            auto slot = asio::get_associated_cancellation_slot(handler);
            auto counted = [count = self->m_count, handler = std::move(handler)](error_code error,
                                                                                 std::size_t size) mutable {
                *count += size;
                std::move(handler)(error, size);
            };
            self->m_socket.async_read_some(
                into, asio::bind_cancellation_slot(slot, asio::bind_executor(executor, std::move(counted))));
        };
        return asio::async_initiate<Token, void(error_code, std::size_t)>(start, token, this, buffers);
    }

    template <class Buffers, class Token> auto async_write_some(const Buffers& buffers, Token&& token) {
        return m_socket.async_write_some(buffers, std::forward<Token>(token));
    }

private:
    tcp::socket m_socket;
    std::atomic<std::uint64_t>* m_count;
};

class PlainTransport final : public Stream::Transport {
public:
    explicit PlainTransport(tcp::socket socket) : m_socket(std::move(socket), bytes_received) {}

    void read(asio::mutable_buffer buffer, Stream::Handler handler) override {
        m_socket.async_read_some(buffer, std::move(handler));
    }
    void write(std::vector<asio::const_buffer> buffers, Stream::Handler handler) override {
        // May write only part of the buffers. The handler gets the number of bytes, and the caller
        // has to send the rest.
        m_socket.async_write_some(buffers, std::move(handler));
    }
    tcp::socket& socket() override { return m_socket.socket(); }

private:
    CountingSocket m_socket;
};

class TlsTransport final : public Stream::Transport {
public:
    TlsTransport(tcp::socket socket, std::shared_ptr<TlsConfig> config)
        : m_config(std::move(config)),
          m_stream(CountingSocket(std::move(socket), bytes_received), *m_config) {}

    /// Verifies that the other side is the host.
    asio::awaitable<error_code> handshake(std::string host) {
        m_stream.set_verify_mode(asio::ssl::verify_peer);
        // Also works if the host is an IP address, which is then compared with the addresses in
        // the certificate.
        m_stream.set_verify_callback(asio::ssl::host_name_verification(host));
        // Only names may be sent along, not addresses.
        error_code not_an_address;
        asio::ip::make_address(host, not_an_address);
        if (not_an_address)
            SSL_set_tlsext_host_name(m_stream.native_handle(), host.c_str());

        // Captures this, so the transport must stay alive until the handshake has ended.
        // Stream::connect holds it while waiting.
        auto close = [this] { close_socket(socket()); };
        auto start = [this](auto handler) {
            m_stream.async_handshake(asio::ssl::stream_base::client, std::move(handler));
        };
        auto [error] = co_await closing_when_cancelled<void(error_code)>(close, start);
        co_return error;
    }

    void read(asio::mutable_buffer buffer, Stream::Handler handler) override {
        m_stream.async_read_some(buffer, std::move(handler));
    }
    void write(std::vector<asio::const_buffer> buffers, Stream::Handler handler) override {
        m_stream.async_write_some(buffers, std::move(handler));
    }
    tcp::socket& socket() override { return m_stream.next_layer().socket(); }

private:
    // Declared before the stream because that is constructed from it.
    std::shared_ptr<TlsConfig> m_config;
    asio::ssl::stream<CountingSocket> m_stream;
};

asio::awaitable<error_code> connect_to(tcp::socket& socket, tcp::endpoint endpoint) {
    error_code not_opened;
    // async_connect would open the socket by itself, but the descriptor has to exist earlier for
    // the flag below.
    socket.open(endpoint.protocol(), not_opened);
    if (not_opened)
        co_return not_opened;
    // Otherwise a browser that opens a link would inherit the connection, and the server would consider us
    // online for as long as it runs.
    if (fcntl(socket.native_handle(), F_SETFD, FD_CLOEXEC) != 0)
        co_return error_code(errno, boost::system::system_category());
    auto [error] = co_await socket.async_connect(endpoint, no_throw);
    co_return error;
}

// Every address but the last gets head_start; the last has no limit here. With three silent
// addresses, the third is tried after six seconds. An empty list gives host_not_found.
asio::awaitable<error_code> connect_to_any(tcp::socket& socket, Endpoints endpoints) {
    error_code error = asio::error::host_not_found;
    for (const auto& endpoint : endpoints) {
        // A failed attempt leaves the socket open, and opening it again would be an error.
        close_socket(socket);
        // Compares positions rather than values, so an endpoint that is listed twice isn't taken
        // for the last one too early.
        if (&endpoint == &endpoints.back())
            co_return co_await connect_to(socket, endpoint);
        error = (co_await within(head_start, connect_to(socket, endpoint))).value_or(asio::error::timed_out);
        if (!error)
            break;
    }
    co_return error;
}

} // namespace

// Closes the TCP socket directly, so with TLS no closing message is sent to the other side.
void Stream::close() { close_socket(m_transport->socket()); }

asio::awaitable<std::expected<Stream, std::string>> Stream::connect(std::string host, std::string port,
                                                                    std::shared_ptr<TlsConfig> tls) {
    auto endpoints = co_await resolve(host, port);
    if (!endpoints)
        co_return std::unexpected(std::move(endpoints).error());

    // Bound to the executor of the calling coroutine, which the Stream later reports as its own.
    tcp::socket socket(co_await asio::this_coro::executor);
    if (auto error = co_await connect_to_any(socket, std::move(*endpoints)))
        co_return std::unexpected(error.message());
    error_code ignored; // if this fails, frames are only sent a little later
    socket.set_option(tcp::no_delay(true), ignored);

    if (!tls)
        co_return Stream(std::make_unique<PlainTransport>(std::move(socket)));
    auto transport = std::make_unique<TlsTransport>(std::move(socket), std::move(tls));
    if (auto error = co_await transport->handshake(std::move(host)))
        co_return std::unexpected(error.message());
    co_return Stream(std::move(transport));
}

} // namespace velmo::net
