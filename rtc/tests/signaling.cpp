#include "rtc/signaling.h"

#include "net/queue.h"
#include "net/tests/client_test.h"

namespace velmo::rtc {
namespace {

using namespace net;
using namespace std::chrono_literals;

/// Joins rooms on a server that does what the test says.
struct SignalingTest : testing::Test {
    ~SignalingTest() override {
        signaling.reset();
        pool.join();
    }
    void connect(const std::string& url, LinkTimes times = {}) {
        signaling.emplace(
            pool.get_executor(), url, room, "me",
            [this](RoomEvent event, std::size_t) { events->push(std::move(event)); }, JoinOptions{},
            LinkSettings{.times = times});
    }
    /// Waits for the next event, which must be of this type.
    template <class Event> Event next() {
        auto event = asio::co_spawn(pool, events->pop_until(Clock::now() + 10s), asio::use_future).get();
        return std::get<Event>(event.value());
    }
    RoomState state() { return next<room_event::State>().state; }

    asio::thread_pool pool{2};
    ScriptedServer server;
    Room room = Room::generate(false);
    std::shared_ptr<Queue<RoomEvent>> events = std::make_shared<Queue<RoomEvent>>(pool.get_executor());
    std::optional<Signaling> signaling;
};

TEST_F(SignalingTest, JoinsTalksAndLeaves) {
    connect(server.url());
    EXPECT_EQ(state(), RoomState::Connecting);
    auto peer = server.accept_open();
    peer.send("[1]");
    peer.send(R"({"t":"hello","nonce":"n"})");
    EXPECT_EQ(json::write(peer.read_frame()), json::write(join_frame("n", room, "me", {})));
    peer.send(R"({"t":"welcome","peers":["other"]})");
    EXPECT_EQ(state(), RoomState::Joined);
    EXPECT_EQ(next<room_event::Welcome>().peers, std::vector<std::string>{"other"});

    signaling->send_signal("other", {.candidate = IceCandidate{"c"}});
    EXPECT_EQ(peer.read_frame().text("to"), "other");
    signaling->close();
    EXPECT_EQ(peer.read().opcode, Peer::Close);
    EXPECT_EQ(state(), RoomState::Closed);
}

TEST_F(SignalingTest, EndsWithItsConnection) {
    connect("ws://127.0.0.1:9/ws");
    EXPECT_EQ(state(), RoomState::Connecting);
    EXPECT_EQ(state(), RoomState::Closed);

    connect(server.url());
    EXPECT_EQ(state(), RoomState::Connecting);
    server.accept_open();
    EXPECT_EQ(state(), RoomState::Closed);
}

TEST_F(SignalingTest, GivesUpAServerThatFallsSilent) {
    connect(server.url(), {.ping_every = 300ms, .ping_answer = 200ms});
    EXPECT_EQ(state(), RoomState::Connecting);
    auto peer = server.accept_open();
    EXPECT_EQ(peer.read().opcode, Peer::Ping);
    peer.write(Peer::encode(Peer::Pong, ""));
    EXPECT_EQ(peer.read().opcode, Peer::Ping);
    EXPECT_TRUE(peer.ended());
    EXPECT_EQ(state(), RoomState::Closed);
}

TEST_F(SignalingTest, CanBeGivenUpAtAnyMoment) {
    for (int i = 0; i < 20; ++i) {
        connect(server.url());
        auto peer = server.accept();
        if (i % 3 > 0)
            peer.upgrade();
        if (i % 3 > 1)
            peer.send(R"({"t":"hello","nonce":"n"})");
        signaling.reset();
        EXPECT_TRUE(peer.ended());
    }
}

} // namespace
} // namespace velmo::rtc
