#include "rtc/channel.h"
#include "rtc/connection.h"

#include <gtest/gtest.h>

#include <future>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

/// Somebody who opens a channel that nobody asked for, and has a lot to say there.
class Talker final : public Connection {
public:
    explicit Talker(PeerLink::Listener listener)
        : Connection("velmo_rtc::test", {}), m_listener(std::move(listener)) {}

    void talk(int messages) {
        open({});
        m_channel.emplace(library()->CreateDataChannelOrError("unasked", nullptr).MoveValue(), m_listener,
                          m_waiting);
        const Bytes message(60'000);
        m_waiting = messages * message.size();
        for (; messages > 0; --messages)
            m_channel->send(message, true);
        offer();
    }
    void receive(const SignalPayload& payload) {
        if (payload.description)
            apply(webrtc::SdpType::kAnswer, payload.description->sdp);
        else if (payload.candidate)
            add_candidate(*payload.candidate);
    }
    void close() override {
        m_channel.reset();
        Connection::close();
    }

private:
    void described(SessionDescription description) override {
        m_listener(peer_event::Signal{{.description = std::move(description)}});
    }
    void found(IceCandidate candidate) override {
        m_listener(peer_event::Signal{{.candidate = std::move(candidate)}});
    }
    void applied(webrtc::SdpType) override {}
    void failed() override { m_listener(peer_event::Failed{}); }

    const PeerLink::Listener m_listener;
    std::atomic<std::size_t> m_waiting = 0;
    std::optional<Channel> m_channel;
};

/// The library keeps 16 MB for whoever may still want to read, and then closes the channel.
TEST(UnaskedChannel, LeavesNothingInTheMemory) {
    std::optional<PeerLink> link;
    std::promise<void> everything_is_said, closed;
    const auto talker = std::make_shared<Talker>([&](const PeerEvent& event) {
        if (const auto* signal = std::get_if<peer_event::Signal>(&event))
            link->receive(signal->payload);
        else if (std::holds_alternative<peer_event::Drained>(event))
            everything_is_said.set_value();
    });
    link.emplace(LinkConfig{.own_id = "a", .peer_id = "b", .channels = {{"asked for", 0}}},
                 [talker](const PeerEvent& event) {
                     if (const auto* signal = std::get_if<peer_event::Signal>(&event))
                         post(talker, [payload = signal->payload](Talker& to) { to.receive(payload); });
                 });
    post(talker, [](Talker& speaker) { speaker.talk(400); });
    EXPECT_EQ(everything_is_said.get_future().wait_for(60s), std::future_status::ready);
    post(talker, [&](Talker& speaker) {
        speaker.close();
        closed.set_value();
    });
    closed.get_future().wait();
}

} // namespace
} // namespace velmo::rtc
