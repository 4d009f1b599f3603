#pragma once
#include "net/tasks.h"
#include "net/tls.h"

#include <boost/asio/any_completion_handler.hpp>
#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/buffer.hpp>
#include <boost/asio/ip/tcp.hpp>

#include <atomic>
#include <expected>
#include <memory>
#include <string>
#include <vector>

namespace velmo::net {

using boost::system::error_code;

/// A connection with or without TLS as a single type, so that code built on top of it is compiled only once.
class Stream {
public:
    using executor_type = asio::any_io_executor;
    using Handler = asio::any_completion_handler<void(error_code, std::size_t)>;

    /// The common interface of both kinds.
    class Transport {
    public:
        virtual ~Transport() = default;
        virtual void read(asio::mutable_buffer buffer, Handler handler) = 0;
        virtual void write(std::vector<asio::const_buffer> buffers, Handler handler) = 0;
        virtual asio::ip::tcp::socket& socket() = 0;

        std::atomic<std::uint64_t> bytes_received = 0;
    };

    /// Connects to the first address of the host that answers, with TLS if a configuration is given.
    static asio::awaitable<std::expected<Stream, std::string>> connect(std::string host, std::string port,
                                                                       std::shared_ptr<TlsConfig> tls);

    explicit Stream(std::unique_ptr<Transport> transport) : m_transport(std::move(transport)) {}

    /// Makes every pending operation fail.
    void close();

    /// Counted on the wire, so below TLS.
    std::uint64_t bytes_received() const { return m_transport->bytes_received; }

    executor_type get_executor() { return m_transport->socket().get_executor(); }

    template <class Buffers, class Token> auto async_read_some(const Buffers& buffers, Token&& token) {
        auto start = [](auto handler, Transport* transport, asio::mutable_buffer buffer) {
            transport->read(buffer, std::move(handler));
        };
        return asio::async_initiate<Token, void(error_code, std::size_t)>(start, token, m_transport.get(),
                                                                          first_with_room(buffers));
    }

    template <class Buffers, class Token> auto async_write_some(const Buffers& buffers, Token&& token) {
        auto start = [](auto handler, Transport* transport, std::vector<asio::const_buffer> all) {
            transport->write(std::move(all), std::move(handler));
        };
        std::vector<asio::const_buffer> all(asio::buffer_sequence_begin(buffers),
                                            asio::buffer_sequence_end(buffers));
        return asio::async_initiate<Token, void(error_code, std::size_t)>(start, token, m_transport.get(),
                                                                          std::move(all));
    }

private:
    template <class Buffers> static asio::mutable_buffer first_with_room(const Buffers& buffers) {
        for (auto i = asio::buffer_sequence_begin(buffers); i != asio::buffer_sequence_end(buffers); ++i) {
            if (asio::mutable_buffer buffer = *i; buffer.size() > 0)
                return buffer;
        }
        return {};
    }

    std::unique_ptr<Transport> m_transport;
};

/// Awaits an operation on a connection that consists of many steps; `start` is called with its handler.
/// Cancelling closes the connection: an ordinary cancellation that arrives between two steps would be lost,
/// and the operation would go on waiting.
template <class Signature, class Close, class Start> auto closing_when_cancelled(Close close, Start start) {
    auto initiate = [close, start](auto handler) mutable {
        if (auto slot = asio::get_associated_cancellation_slot(handler); slot.is_connected())
            slot.assign([close](asio::cancellation_type) { close(); });
        start(asio::bind_cancellation_slot(asio::cancellation_slot(), std::move(handler)));
    };
    return asio::async_initiate<decltype(no_throw), Signature>(std::move(initiate), no_throw);
}

} // namespace velmo::net
