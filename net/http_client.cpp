#include "net/http_client.h"

#include "net/server_address.h"
#include "net/stream.h"

#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http/empty_body.hpp>
#include <boost/beast/http/read.hpp>
#include <boost/beast/http/vector_body.hpp>
#include <boost/beast/http/write.hpp>

#include <algorithm>

namespace velmo::net {

namespace beast = boost::beast;
namespace http = beast::http;
using Body = http::vector_body<std::uint8_t>;

namespace {

/// The largest body of an error response, which nobody reads.
constexpr std::size_t largest_explanation = 65'536;

std::unexpected<HttpError> failure(HttpError::Kind kind, std::string text) {
    return std::unexpected(HttpError{kind, std::move(text)});
}

std::unexpected<HttpError> no_sign_of_life() { return failure(HttpError::Silent, "the server fell silent"); }

std::unexpected<HttpError> broken_off(const error_code& error) {
    return error == asio::error::timed_out ? no_sign_of_life()
                                           : failure(HttpError::BrokeOff, error.message());
}

/// Parts of a request can come from other people, so they must not be able to end a line.
bool fits_into_a_line(std::string_view text) {
    return std::ranges::none_of(
        text, [](unsigned char byte) { return (byte < ' ' && byte != '\t') || byte == 0x7f; });
}

std::optional<http::request<Body>> message_of(HttpRequest request, std::string_view host) {
    bool fits = fits_into_a_line(request.path) && request.path.find(' ') == std::string::npos;
    http::request<Body> message(http::string_to_verb(request.method), request.path, 11);
    message.set(http::field::host, host);
    for (const auto& [name, value] : request.headers) {
        fits = fits && fits_into_a_line(value);
        if (fits)
            message.set(name, value);
    }
    message.body() = std::move(request.body);
    message.prepare_payload();
    return fits ? std::optional(std::move(message)) : std::nullopt;
}

} // namespace

class HttpClient::Connection {
public:
    Connection(Stream stream, std::chrono::milliseconds patience)
        : m_stream(std::move(stream)), m_patience(patience) {}

    template <class Start> auto run(Start start) {
        return closing_when_cancelled<void(error_code, std::size_t)>([this] { m_stream.close(); },
                                                                     std::move(start));
    }

    asio::awaitable<error_code> write(http::request<Body>& message) {
        http::request_serializer<Body> serializer(message);
        error_code error;
        while (!error && !serializer.is_done()) {
            auto written = co_await within(
                m_patience,
                run([&](auto handler) { http::async_write_some(m_stream, serializer, std::move(handler)); }));
            error = written ? std::get<0>(*written) : error_code(asio::error::timed_out);
        }
        co_return error;
    }

    /// `start` begins reading from the given stream and from the data that was already read from it.
    template <class Start> asio::awaitable<error_code> read(Start start) {
        using namespace asio::experimental::awaitable_operators;
        auto read = co_await (run([&](auto handler) { start(m_stream, m_read_ahead, std::move(handler)); }) ||
                              silence());
        co_return read.index() == 0 ? std::get<0>(std::get<0>(read)) : error_code(asio::error::timed_out);
    }

private:
    /// Ends when the other side has been silent for too long.
    asio::awaitable<void> silence() {
        for (std::optional<std::uint64_t> heard; heard != m_stream.bytes_received();) {
            heard = m_stream.bytes_received();
            co_await sleep_for(m_patience);
        }
    }

    Stream m_stream;
    beast::flat_buffer m_read_ahead;
    std::chrono::milliseconds m_patience;
};

HttpClient::HttpClient(std::string site, LinkSettings settings, std::chrono::milliseconds patience)
    : m_site(std::move(site)), m_settings(std::move(settings)), m_patience(patience) {}
HttpClient::~HttpClient() = default;
HttpClient::HttpClient(HttpClient&&) noexcept = default;

asio::awaitable<std::expected<void, HttpError>> HttpClient::connect() {
    const auto url = parse_http_url(m_site);
    if (!url)
        co_return failure(HttpError::Unreachable, url.error());
    auto stream =
        co_await within(m_settings.times.connect,
                        Stream::connect(url->host, url->port, url->tls ? m_settings.tls() : nullptr));
    if (!stream)
        co_return no_sign_of_life();
    if (!*stream)
        co_return failure(HttpError::Unreachable, std::move(*stream).error());
    m_connection = std::make_unique<Connection>(std::move(**stream), m_patience);
    co_return std::expected<void, HttpError>();
}

asio::awaitable<std::expected<std::unique_ptr<HttpClient::Connection>, HttpError>>
HttpClient::send(HttpRequest request) {
    const auto url = parse_http_url(m_site);
    auto message = message_of(std::move(request), url ? url->authority : std::string());
    if (!message)
        co_return failure(HttpError::Unreachable, "unexpected character in the request");
    if (!m_connection)
        if (auto connected = co_await connect(); !connected)
            co_return std::unexpected(std::move(connected).error());

    // If anything goes wrong, this connection isn't used again.
    auto connection = std::exchange(m_connection, nullptr);
    if (const auto error = co_await connection->write(*message))
        co_return broken_off(error);
    co_return connection;
}

asio::awaitable<std::expected<HttpReply, HttpError>> HttpClient::ask(HttpRequest request,
                                                                     std::size_t largest_body) {
    auto connection = co_await send(std::move(request));
    if (!connection)
        co_return std::unexpected(std::move(connection).error());
    http::response_parser<Body> parser;
    parser.body_limit(std::max(largest_body, largest_explanation));
    const auto error = co_await (*connection)->read([&](auto& stream, auto& read_ahead, auto handler) {
        http::async_read(stream, read_ahead, parser, std::move(handler));
    });
    if (error)
        co_return broken_off(error);
    auto reply = parser.release();
    if (reply.keep_alive())
        m_connection = std::move(*connection);
    co_return HttpReply{.status = reply.result_int(),
                        .body = std::move(reply.body()),
                        .date = std::string(reply[http::field::date])};
}

asio::awaitable<std::expected<HttpReply, HttpError>> HttpClient::ask_for_head(HttpRequest request) {
    const auto connection = co_await send(std::move(request));
    if (!connection)
        co_return std::unexpected(connection.error());
    http::response_parser<http::empty_body> parser;
    parser.body_limit(boost::none);
    const auto error = co_await (*connection)->read([&](auto& stream, auto& read_ahead, auto handler) {
        http::async_read_header(stream, read_ahead, parser, std::move(handler));
    });
    if (error)
        co_return broken_off(error);
    const auto& head = parser.get();
    co_return HttpReply{.status = head.result_int(), .date = std::string(head[http::field::date])};
}

} // namespace velmo::net
