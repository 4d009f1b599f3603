/*
 * Tests how a NetClient deals with its connection: frames that are cut up, malformed or too large,
 * servers that fail, fall silent or stop reading, and events that nobody takes. The test's thread
 * acts as the server through a Peer and then compares the client's events. Time limits that matter
 * to a test are set before make_client(), which hands them to the client.
 */
#include "net/tests/client_test.h"

#include <fmt/format.h>

#include <thread>

namespace velmo::net {

using testing::ElementsAre;

TEST_F(NetClientTest, ReadsFramesInPiecesOfAnySize) {
    auto peer = go_online();
    auto frame = [](std::string_view type) { return fmt::format(R"({{"t":"{}"}})", type); };

    // Single bytes cut the frame's header as well as its text.
    for (char byte : Peer::encode(Peer::Text, frame("cut anywhere")))
        peer.write({&byte, 1});
    EXPECT_EQ(event(), "other cut anywhere");

    // One write holds a message in two fragments, a ping between them and a binary frame. The ping
    // must be answered without disturbing the unfinished message.
    peer.write(Peer::encode(Peer::Text, R"({"t":"in )", false) + Peer::encode(Peer::Ping, "!") +
               Peer::encode(Peer::Continued, R"(parts"})") + Peer::encode(Peer::Binary, frame("binary")));
    EXPECT_THAT(events(2), ElementsAre("other in parts", "other binary"));
    EXPECT_EQ(peer.read().opcode, Peer::Pong);

    std::string deep(100'000, '[');
    // None of these may cause an event or end the connection, which the event after them proves.
    // The 100,000 open brackets could exhaust the stack of a parser that recurses without limit.
    for (std::string_view text : {"[1]", R"("text")", "{} {}", "{", "", "{\"t\":1e999}", deep.c_str()})
        peer.send(text);
    peer.write(Peer::encode(Peer::Binary, "{\"t\":\"\xff\"}"));
    peer.send(frame("after nonsense"));
    EXPECT_EQ(event(), "other after nonsense");

    std::string large = R"({"t":"large","fill":")";
    // Fills the frame to exactly 1,048,576 bytes: 21 at the start, 1,048,553 times x and 2 at the
    // end. One more byte, as sent below, is too much.
    large.append(1'048'576 - large.size() - 2, 'x').append("\"}");
    peer.send(large);
    EXPECT_EQ(event(), "other large");
    EXPECT_THROW(for (;;) peer.send(large + " "), std::runtime_error); // the client hangs up
    EXPECT_EQ(event(), "offline");
}

TEST_F(NetClientTest, WaitsLongerAfterEachFailure) {
    auto settings = short_times();
    settings.times.first_wait = 20ms;
    settings.times.longest_wait = 10s;
    make_client(settings);
    client->start();

    // Fails in three ways: 0 hangs up at once, 1 refuses the upgrade, 2 upgrades but never gets to
    // "ready". The peer is taken by value, so it is gone when the function returns.
    auto fail = [](Peer peer, int way) {
        if (way == 1)
            peer.write("HTTP/1.1 404 Not Found\r\n\r\n");
        if (way < 2)
            return;
        peer.upgrade();
        peer.send(R"({"t":"hello","nonce":"but never ready"})");
    };
    std::optional peer(server.accept());
    auto wait = 20ms;
    for (int way : {0, 1, 2, 0, 1, 2}) {
        auto start = Clock::now();
        fail(std::move(*peer), way);
        peer.emplace(server.accept());
        // The expected waits are 20, 40, 80, 160, 320 and 640 ms, all below longest_wait. Only the
        // lower bound is checked, as a busy machine may take longer.
        EXPECT_GE(Clock::now() - start, wait);
        wait *= 2;
    }

    // An accepted session resets the count of failures.
    peer->upgrade();
    peer->log_in();
    auto start = Clock::now();
    peer.reset();
    server.accept();
    // By now wait is 1280 ms, which the client would take if it still counted the failures.
    EXPECT_LT(Clock::now() - start, wait);
}

TEST_F(NetClientTest, LeavesAServerThatFellSilent) {
    auto settings = short_times();
    settings.times.ping_every = 50ms;
    settings.times.ping_answer = 600ms;
    settings.times.farewell = 50ms;
    make_client(settings);
    client->start();
    auto peer = server.accept_open();
    peer.log_in();
    EXPECT_EQ(peer.read().payload, R"({"t":"ping"})");

    // A message that arrives byte by byte is a sign of life, even if it takes much longer than a ping may
    // stay unanswered.
    auto message = Peer::encode(Peer::Text, R"({"t":"slow","fill":"0123456789"})");
    // The text alone has 32 characters, so at 25 ms each it takes at least 800 ms, more than the
    // 600 ms of ping_answer.
    for (char byte : message) {
        std::this_thread::sleep_for(25ms);
        peer.write({&byte, 1});
    }
    EXPECT_THAT(events(4), ElementsAre("connecting", "online", "ready", "other slow"));

    EXPECT_EQ(event(), "offline");
    // Pings sent before the client gave up come first and are skipped. The close frame stays
    // unanswered, yet the connection has to end.
    auto last = peer.read();
    while (last.payload == R"({"t":"ping"})")
        last = peer.read();
    EXPECT_EQ(last.opcode, Peer::Close);
    EXPECT_TRUE(peer.ended());
}

TEST_F(NetClientTest, ReceivesAnAnswerBeforeItsOwnWritingIsDone) {
    auto settings = short_times();
    settings.times.frame_answer = 1s;
    make_client(settings);
    client->start();
    auto peer = server.accept_open();
    peer.log_in();
    EXPECT_THAT(events(3), ElementsAre("connecting", "online", "ready"));

    json::Object large{{"t", "large"},
                       {"fill", std::string(25'000'000, 'x')}}; // more than the system buffers
    // A client's header for this length has 14 bytes: 2, then 8 for the length and 4 for the mask.
    // The size must be exact, or the later read() would start in the middle of a frame.
    auto size = json::write(large).size() + 14;                 // including its header
    client->send(large);
    // One byte proves that the client has begun to write, and the rest can't be finished until the
    // peer reads on.
    peer.read_bytes(1);
    peer.send(R"({"t":"answer"})");
    EXPECT_EQ(event(), "other answer");
    peer.read_bytes(size - 1);

    std::this_thread::sleep_for(1500ms);
    client->send({{"t", "small"}});
    EXPECT_EQ(peer.read().payload, R"({"t":"small"})") << "the client asked for an answer that it had";
}

TEST_F(NetClientTest, LeavesAServerThatStopsReading) {
    auto settings = short_times();
    settings.times.write = 100ms;
    make_client(settings);
    client->start();
    auto peer = server.accept_open();
    peer.log_in();
    EXPECT_THAT(events(3), ElementsAre("connecting", "online", "ready"));
    // 25 MB that the peer never reads fill the system's buffers, so that a write gets stuck.
    for (int i = 0; i < 25; ++i)
        client->send({{"t", "large"}, {"fill", std::string(1'000'000, 'x')}});
    EXPECT_EQ(event(), "offline");
}

TEST_F(NetClientTest, GivesUpAConnectionThatNeverOpens) {
    auto settings = short_times();
    settings.times.connect = 50ms;
    make_client(settings);
    client->start();
    auto peer = server.accept();
    // accept() without an upgrade leaves the client waiting until its 50 ms are over and it tries
    // again.
    EXPECT_THAT(events(3), ElementsAre("connecting", "offline", "connecting"));
    EXPECT_TRUE(peer.ended());
}

TEST_F(NetClientTest, StopsReadingWhileItsEventsArentRead) {
    auto peer = go_online();
    std::string frame = R"({"t":"flood","fill":")" + std::string(1'000'000, 'x') + "\"}";
    constexpr int count = 30;
    auto flood = std::async(std::launch::async, [&] {
        for (int i = 0; i < count; ++i)
            peer.send(frame);
    });
    // The sender is still stuck after 300 ms, so the client has stopped reading. Taking the events
    // below lets it finish.
    EXPECT_EQ(flood.wait_for(300ms), std::future_status::timeout);
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(event(), "other flood") << i;
    flood.get();
}

} // namespace velmo::net
