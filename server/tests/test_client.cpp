/*
 * Implements a blocking test client on top of one asynchronous WebSocket read. All incoming frames
 * pass through read(), which appends them to m_frames; next() takes them from the front, and
 * try_ask() picks out the answer with its own "rid". A read that runs out of time stays pending
 * and is resumed by the next call, so no frame is lost by waiting briefly. The io_context only
 * runs inside read(), so nothing is received between calls.
 */
#include "server/tests/test_client.h"

#include "core/base64url.h"
#include "core/statements.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <gtest/gtest.h>

namespace velmo::server::test {

namespace asio = boost::asio;
namespace beast = boost::beast;
using asio::ip::tcp;

// The handler of a pending read refers to this object, which therefore lives on the heap and keeps
// its address when the TestClient is moved.
struct TestClient::Socket {
    asio::io_context context;
    beast::websocket::stream<tcp::socket> stream{context};
    beast::flat_buffer buffer;
    std::optional<boost::system::error_code> read_result;
    bool reading = false;
};

Identity new_identity() { return Identity::from_keys(Secret<32>::random(), Secret<32>::random()); }

TestClient::TestClient(std::uint16_t port) : m_socket(std::make_unique<Socket>()) {
    m_socket->stream.next_layer().connect({asio::ip::address_v4::loopback(), port});
    m_socket->stream.next_layer().set_option(tcp::no_delay(true));
    m_socket->stream.handshake("127.0.0.1", "/ws");
    m_nonce = next().text("nonce").value_or("");
}
// These are defaulted here because the unique_ptr needs the complete Socket to delete it.
TestClient::~TestClient() = default;
TestClient::TestClient(TestClient&&) noexcept = default;
TestClient& TestClient::operator=(TestClient&&) noexcept = default;

void TestClient::send_text(std::string_view text) {
    boost::system::error_code error;
    // A failed write isn't reported here; a broken connection shows in the next read.
    m_socket->stream.write(asio::buffer(text), error);
}

/// Reads another frame from the socket; returns false if none came in time or the connection has ended.
bool TestClient::read(std::chrono::milliseconds patience) {
    auto& socket = *m_socket;
    // Beast allows one read at a time, so one left over from an earlier timeout is continued.
    // After an error `reading` stays true, and later calls return false at once with the error
    // kept.
    if (!socket.reading) {
        socket.reading = true;
        socket.read_result.reset();
        socket.stream.async_read(socket.buffer, [&socket](boost::system::error_code error, std::size_t) {
            socket.read_result = error;
        });
    }
    // A context that has run out of work refuses to run again until it is restarted.
    socket.context.restart();
    auto deadline = std::chrono::steady_clock::now() + patience;
    // One frame can take several handlers, so this goes on until the result is there, time is up
    // or no work is left.
    while (!socket.read_result && socket.context.run_one_until(deadline) > 0) {
    }
    if (!socket.read_result || *socket.read_result)
        return false;
    socket.reading = false;
    auto data = socket.buffer.cdata();
    auto frame = json::parse_object({static_cast<const char*>(data.data()), data.size()});
    // Otherwise the next frame would be appended to this one.
    socket.buffer.clear();
    EXPECT_TRUE(frame) << "the server sent something that isn't a frame";
    m_frames.push_back(frame.value_or(json::Object()));
    return true;
}

json::Object TestClient::next(std::chrono::milliseconds patience) {
    if (m_frames.empty() && !read(patience)) {
        ADD_FAILURE() << "no frame came";
        return {};
    }
    auto frame = std::move(m_frames.front());
    m_frames.pop_front();
    return frame;
}

bool TestClient::is_ended(std::chrono::milliseconds patience) {
    // The patience applies to each frame anew. The loop ends on a timeout as well as on an error,
    // but only an error leaves a read_result.
    while (read(patience)) {
    }
    m_frames.clear();
    return m_socket->read_result.has_value();
}

bool TestClient::hears_nothing(std::chrono::milliseconds duration) {
    // An ended connection is silent too, but doesn't count. A frame that does arrive remains
    // available to next().
    return m_frames.empty() && !read(duration) && !m_socket->read_result;
}

json::Object TestClient::ask(const json::Object& frame) {
    auto answer = try_ask(frame);
    EXPECT_TRUE(answer) << "no answer to " << json::write(frame).substr(0, 200);
    return answer.value_or(json::Object());
}

std::optional<json::Object> TestClient::try_ask(json::Object frame) {
    auto rid = "request-" + std::to_string(++m_requests);
    frame.set("rid", rid);
    send(frame);
    // With the older frames set aside, back() is always the frame just read. They return to the
    // front afterwards: if A was waiting and B comes before the answer, next() gives A, then B.
    auto earlier = std::exchange(m_frames, {});
    std::optional<json::Object> answer;
    while (!answer && read(5s)) {
        if (m_frames.back().text("rid") == rid) {
            answer = std::move(m_frames.back());
            m_frames.pop_back();
        }
    }
    m_frames.insert(m_frames.begin(), earlier.begin(), earlier.end());
    return answer;
}

std::string TestClient::outcome(const json::Object& frame) {
    auto answer = ask(frame);
    // A missing answer also yields "ok", but ask() has failed the test by then.
    return std::string(answer.text("t") == "error" ? answer.text("code").value_or("error without code")
                                                   : "ok");
}

json::Object TestClient::sign_in(const Identity& identity) {
    auto proof = auth_proof(identity, m_nonce);
    send({{"t", "auth"}, {"pub", proof.pub}, {"sig", proof.sig}});
    return next();
}

void TestClient::vanish() {
    boost::system::error_code ignored;
    m_socket->stream.next_layer().close(ignored);
}

std::string sealed(std::string_view content, std::size_t size) {
    // For example, "hello" with the default size becomes a 1, five letters and 94 zeros.
    Bytes bytes(std::max(size, content.size() + 1));
    bytes[0] = 1;
    std::ranges::copy(bytes_of(content), bytes.begin() + 1);
    return b64url(bytes);
}

std::string content_of(const json::Object& message) {
    auto bytes = b64url_decode(message.text("body").value_or(""));
    if (!bytes || bytes->empty())
        return "";
    return reinterpret_cast<const char*>(bytes->data()) + 1; // sealed() pads with zeros
}

} // namespace velmo::server::test
