#pragma once
#include "core/identity.h"
#include "core/json.h"

#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace velmo::server::test {

using namespace std::chrono_literals;

/// A new person with their own keys.
Identity new_identity();

/// A WebSocket client that only sends what a test tells it to.
class TestClient {
public:
    /// Connects and reads the server's greeting.
    explicit TestClient(std::uint16_t port);
    ~TestClient();
    TestClient(TestClient&&) noexcept;
    TestClient& operator=(TestClient&&) noexcept;

    void send_text(std::string_view text);
    void send(const json::Object& frame) { send_text(json::write(frame)); }

    /// The next frame. If none comes, the test fails and the frame is empty.
    json::Object next(std::chrono::milliseconds patience = 5s);
    /// Whether the server ends the connection; frames received until then are dropped.
    bool is_ended(std::chrono::milliseconds patience = 5s);
    /// Whether nothing arrives for a while.
    bool hears_nothing(std::chrono::milliseconds duration = 100ms);

    /// Sends a frame with a new "rid" and returns its answer. Other frames that arrive first are kept for
    /// next().
    json::Object ask(const json::Object& frame);
    /// Like ask(), but returns nothing if the connection breaks.
    std::optional<json::Object> try_ask(json::Object frame);
    /// The "code" of an answer, which must be a refusal; "ok" otherwise.
    std::string outcome(const json::Object& frame);

    /// Returns when the server has processed everything sent before.
    void sync() { ask({{"t", "nothing"}}); }

    /// Signs in and returns the "ready" frame.
    json::Object sign_in(const Identity& identity);
    const std::string& nonce() const { return m_nonce; }

    void vanish(); ///< closes the socket without a closing message

private:
    struct Socket;
    bool read(std::chrono::milliseconds patience);

    std::unique_ptr<Socket> m_socket;
    std::deque<json::Object> m_frames;
    std::string m_nonce;
    int m_requests = 0;
};

/// A well-formed sealed message that can be recognised by its content: at least 82 bytes, the first of which
/// is 1.
std::string sealed(std::string_view content, std::size_t size = 100);
/// The text that was passed to sealed().
std::string content_of(const json::Object& message);

} // namespace velmo::server::test
