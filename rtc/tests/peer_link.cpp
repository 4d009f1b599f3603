#include "rtc/peer_link.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>
#include <openssl/err.h>

#include <array>
#include <condition_variable>
#include <deque>
#include <mutex>

namespace velmo::rtc {
namespace {

using namespace std::chrono_literals;

/// One of two sides that pass signals to each other.
class Side {
public:
    Side(std::string own, std::string peer)
        : m_config{std::move(own), std::move(peer), {}, {{"a", 0}, {"b", 5}}} {}

    void open(Side& other) {
        m_link.emplace(m_config, [this, &other](PeerEvent event) {
            if (const auto* signal = std::get_if<peer_event::Signal>(&event); signal && other.m_link)
                other.m_link->receive(signal->payload);
            std::lock_guard lock(m_mutex);
            m_events.push_back(std::move(event));
            m_arrived.notify_all();
        });
    }
    void close() { m_link.reset(); }
    PeerLink& link() { return *m_link; }

    /// Waits for the next event of this type that fits, skipping all others.
    template <class Event>
    Event expect(const std::function<bool(const Event&)>& fits = [](auto&) { return true; }) {
        for (;;) {
            std::unique_lock lock(m_mutex);
            if (!m_arrived.wait_for(lock, 20s, [&] { return !m_events.empty(); }))
                throw std::runtime_error("an event didn't come");
            auto event = std::move(m_events.front());
            m_events.pop_front();
            lock.unlock(); // Letting go of a sound waits for the library's thread, which may wait for us.
            if (auto* found = std::get_if<Event>(&event); found && fits(*found))
                return std::move(*found);
        }
    }
    void expect_channel(peer_event::ChannelState::State state) {
        expect<peer_event::ChannelState>(
            [&](auto& event) { return event.channel == 5 && event.state == state; });
    }
    std::string text() { return std::string(text_of(expect<peer_event::Message>().content)); }

private:
    LinkConfig m_config;
    std::mutex m_mutex;
    std::condition_variable m_arrived;
    std::deque<PeerEvent> m_events;
    std::optional<PeerLink> m_link;
};

struct PeerLinkTest : testing::Test {
    PeerLinkTest() {
        small.open(great);
        great.open(small);
    }
    ~PeerLinkTest() override {
        small.close();
        great.close();
    }
    void connect() {
        great.link().offer();
        great.expect_channel(peer_event::ChannelState::Open);
        small.expect_channel(peer_event::ChannelState::Open);
    }

    Side small{"a", "ab"}, great{"ab", "a"};
};

TEST_F(PeerLinkTest, CarriesTextsAndBytesInOrder) {
    EXPECT_TRUE(great.link().makes_offers());
    EXPECT_FALSE(small.link().makes_offers());
    connect();
    small.link().send_text(0, "hello");
    const auto hello = great.expect<peer_event::Message>();
    EXPECT_FALSE(hello.binary);
    EXPECT_EQ(text_of(hello.content), "hello");

    // More than the channel accepts at once.
    constexpr std::uint32_t count = 600;
    std::vector<Bytes> messages(count, Bytes(16'000));
    for (std::uint32_t i = 0; i < count; ++i)
        messages[i][0] = static_cast<std::uint8_t>(i);
    great.link().send(5, messages);
    EXPECT_GT(great.link().waiting(5), 0u);
    for (const auto& sent : messages) {
        const auto message = small.expect<peer_event::Message>();
        ASSERT_TRUE(message.binary && message.channel == 5 && message.content == sent);
    }
    great.expect<peer_event::Drained>();
    EXPECT_EQ(great.link().waiting(5), 0u);
}

/// As left by another link that was closed while it was still being set up.
TEST_F(PeerLinkTest, SurvivesAnOldErrorInOpenSslsQueue) {
    connect();
    small.link().count({}, false, [](const LinkCount&) { ERR_raise(ERR_LIB_SSL, ERR_R_INTERNAL_ERROR); });
    for (const std::string text : {"one", "two"}) {
        great.link().send_text(0, text);
        EXPECT_EQ(small.text(), text);
        small.link().send_text(0, text);
        EXPECT_EQ(great.text(), text);
    }
}

TEST_F(PeerLinkTest, ConnectsWhenBothSidesOfferAtOnce) {
    small.link().offer();
    connect();
}

constexpr std::string_view channels = "application {} UDP/DTLS/SCTP webrtc-datachannel\r\na=sctp-port:5000";
constexpr std::string_view sound =
    "audio {} UDP/TLS/RTP/SAVPF 111\r\na=rtpmap:111 opus/48000/2\r\na=rtcp-mux";

/// A description with a single section. Port 0 rejects it.
SignalPayload description(std::string type, std::string_view thing, int port, std::string_view setup) {
    return {.description = SessionDescription{
                std::move(type),
                fmt::format("v=0\r\no=- 1 1 IN IP4 127.0.0.1\r\ns=-\r\nt=0 0\r\na=group:BUNDLE 0\r\nm={}\r\n"
                            "c=IN IP4 0.0.0.0\r\na=ice-ufrag:abcd\r\na=ice-pwd:abcdefghijklmnopqrstuvwx\r\n"
                            "a=fingerprint:sha-256 {:02X}\r\na=setup:{}\r\na=mid:0\r\n",
                            fmt::format(fmt::runtime(thing), port), fmt::join(std::array<int, 32>{}, ":"),
                            setup)}};
}

TEST_F(PeerLinkTest, NonsenseFromTheOtherSideChangesNothing) {
    for (const char* type : {"offer", "answer", "rollback", "other"})
        small.link().receive({.description = SessionDescription{type, "v=0\r\nnonsense"}});
    for (const char* line : {"", "nonsense", "candidate:1 1 udp 1 nowhere 0 typ host"})
        small.link().receive({.candidate = IceCandidate{line, "9", -7}});
    small.link().receive({});
    small.link().receive(
        description("offer", std::string(channels) + "\r\na=max-message-size:-1", 9, "actpass"));
    connect();
}

/// The second offer contradicts who starts the encryption, for which the library can't create an answer.
TEST_F(PeerLinkTest, FailsInPeaceOverOffersThatContradictEachOther) {
    small.link().receive(description("offer", channels, 9, "actpass"));
    small.expect<peer_event::Signal>([](auto& signal) { return signal.payload.description.has_value(); });
    small.link().receive(description("offer", channels, 9, "active"));
    small.expect<peer_event::Failed>();
}

TEST_F(PeerLinkTest, OffersOnAfterAnAnswerThatRefusesItsChannels) {
    small.close();
    great.link().offer();
    great.expect<peer_event::Signal>();
    great.link().receive(description("answer", channels, 0, "active"));
    great.link().restart();
    great.link().receive(description("answer", channels, 9, "active"));
    great.link().restart();
    great.expect<peer_event::Signal>([](auto& signal) { return signal.payload.description.has_value(); });
}

/// The second offer arrives before the first has been answered.
TEST_F(PeerLinkTest, AnswersOnlyTheNewestOffer) {
    small.link().receive(description("offer", sound, 9, "actpass"));
    small.expect<peer_event::Signal>([](auto& signal) { return signal.payload.description.has_value(); });
    small.link().receive(description("offer", sound, 9, "actpass"));
    small.link().receive(description("offer", sound, 0, "actpass"));
    // On a busy machine, the second one is answered before the third is there.
    small.expect<peer_event::Signal>([](auto& signal) {
        return signal.payload.description && signal.payload.description->sdp.contains("m=audio 0 ");
    });
}

TEST_F(PeerLinkTest, ClosesInPeaceWhileAnOfferIsStillAnswered) {
    const SignalPayload candidate{
        .candidate = IceCandidate{.candidate = "candidate:1 1 udp 1 127.0.0.1 9 typ host", .sdp_mid = "0"}};
    for (int i = 0; i < 50; ++i) {
        small.open(great);
        small.link().receive(description("offer", channels, 9, "actpass"));
        for (int candidates = 0; candidates < 20; ++candidates)
            small.link().receive(candidate);
        small.close();
    }
    small.open(great);
    connect();
}

TEST_F(PeerLinkTest, HearsWhenTheOtherSideCloses) {
    connect();
    small.close();
    great.expect_channel(peer_event::ChannelState::Closed);
    great.link().send_text(0, "too late");
}

TEST_F(PeerLinkTest, SurvivesAnInvalidIceServer) {
    Side side("a", "b");
    PeerLink link({"a", "b", {IceServer{{"nonsense"}}}, {}},
                  [](const PeerEvent&) {}); // it only has to end without a crash
    link.offer();
}

TEST(StunServer, IsOnTheAccountServersHost) {
    EXPECT_EQ(stun_server("wss://user@velmo.example:5281/ws?a#b").urls[0], "stun:velmo.example:3478");
    EXPECT_EQ(stun_server("ws://[::1]:5281/ws").urls[0], "stun:[::1]:3478");
}

} // namespace
} // namespace velmo::rtc
