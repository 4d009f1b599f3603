#include "rtc/signaling.h"

#include "core/log.h"
#include "rtc/socket_session.h"

#include <algorithm>

namespace velmo::rtc {

using namespace net;

namespace {

constexpr auto log_target = "velmo_rtc::signaling";

} // namespace

std::string random_id() {
    std::string id;
    for (auto byte : random_bytes<8>())
        fmt::format_to(std::back_inserter(id), "{:02x}", byte);
    return id;
}

std::string visitor_id() { return random_id().replace(0, visitor_prefix.size(), visitor_prefix); }

std::chrono::seconds pause_after(int attempts) {
    return std::chrono::seconds(std::min(1 << std::min(attempts, 4), 10));
}

class Signaling::Session final : public SocketSession {
public:
    Session(const asio::any_io_executor& executor, std::string url, Room room, std::string peer,
            Listener listener, JoinOptions options, LinkSettings settings)
        : SocketSession(executor, std::move(url), std::move(settings)), m_room(std::move(room)),
          m_peer(std::move(peer)), m_listener(std::move(listener)), m_options(std::move(options)) {}

    const Room& room() const { return m_room; }
    const std::string& peer() const { return m_peer; }

private:
    void connecting() override { m_listener(room_event::State{RoomState::Connecting}, 0); }
    void on(std::string message) override {
        auto frame = json::parse_object(message);
        if (!frame)
            return;
        if (const auto nonce = frame->text("nonce"); nonce && frame->text("t") == "hello")
            send(json::write(join_frame(*nonce, m_room, m_peer, m_options)));
        for (auto& event : read_room_frame(std::move(*frame), m_room, m_peer))
            m_listener(std::move(event), message.size());
    }
    void ended(const WebSocket::Failure& end) override {
        if (!end.why.empty())
            log::debug(log_target, "room {}: {}", std::string_view(m_room.id).substr(0, 4), end.why);
        m_listener(room_event::State{RoomState::Closed}, 0);
    }

    const Room m_room;
    const std::string m_peer;
    const Listener m_listener;
    const JoinOptions m_options;
};

Signaling::Signaling(const asio::any_io_executor& executor, std::string url, Room room, std::string peer,
                     Listener listener, JoinOptions options, LinkSettings settings)
    : m_session(std::make_shared<Session>(executor, std::move(url), std::move(room), std::move(peer),
                                          std::move(listener), std::move(options), std::move(settings))) {
    m_session->start();
}
Signaling::~Signaling() { m_session->give_up(); }

const std::string& Signaling::peer() const { return m_session->peer(); }

void Signaling::send_signal(std::string_view to, const SignalPayload& payload) {
    send(signal_frame(m_session->room(), peer(), to, payload));
}
void Signaling::send(const json::Object& frame) { m_session->send(json::write(frame)); }
void Signaling::close() { m_session->close(); }

} // namespace velmo::rtc
