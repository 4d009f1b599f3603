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

/// Somebody with keys of their own.
Identity new_identity();

/// A WebSocket client that says what a test tells it to, and nothing of its own.
class TestClient {
public:
    /// Connects and takes the server's greeting.
    explicit TestClient(std::uint16_t port);
    ~TestClient();
    TestClient(TestClient&&) noexcept;
    TestClient& operator=(TestClient&&) noexcept;

    void send_text(std::string_view text);
    void send(const json::Object& frame) { send_text(json::write(frame)); }

    /// The next frame. When none comes, the test fails and the frame is empty.
    json::Object next(std::chrono::milliseconds patience = 5s);
    /// Whether the server ends the connection; frames that still come are dropped.
    bool is_ended(std::chrono::milliseconds patience = 5s);
    /// Whether nothing comes for a while.
    bool hears_nothing(std::chrono::milliseconds duration = 100ms);

    /// Sends a frame with a fresh "rid" and gives its answer. Other frames that come first stay for next().
    json::Object ask(const json::Object& frame);
    /// The same when the connection may break: none without an answer.
    std::optional<json::Object> try_ask(json::Object frame);
    /// The "code" of an answer that must be a refusal, or "ok".
    std::string outcome(const json::Object& frame);

    /// Comes back when the server has taken in everything that was sent before.
    void sync() { ask({{"t", "nothing"}}); }

    /// Signs in and gives the "ready" frame.
    json::Object sign_in(const Identity& identity);
    const std::string& nonce() const { return m_nonce; }

    void vanish(); ///< closes the socket without a word

private:
    struct Socket;
    bool read(std::chrono::milliseconds patience);

    std::unique_ptr<Socket> m_socket;
    std::deque<json::Object> m_frames;
    std::string m_nonce;
    int m_requests = 0;
};

/// A well-formed sealed message whose content tells it apart: at least 82 bytes of which the first is 1.
std::string sealed(std::string_view content, std::size_t size = 100);
/// What sealed() was made of.
std::string content_of(const json::Object& message);

} // namespace velmo::server::test
