#include "core/room.h"
#include "server/tests/fixture.h"
#include "server/tests/test_http.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>

#include <array>

namespace velmo::server::test {

namespace {

/// Whether a frame like this arrives eventually.
bool hears(TestClient& client, std::string_view key, std::string_view value) {
    for (;;) {
        const auto frame = client.next();
        if (frame.text(key) == value || frame.members().empty())
            return !frame.members().empty();
    }
}

} // namespace

/// Clients that misbehave. The server and the other clients must not be affected.
using Abuse = ServerTest;

TEST_F(Abuse, SurvivesMalformedFrames) {
    server->hooks().set_limit("frames_per_second", 1'000'000);
    auto client = connect(anna);
    const std::string pad(43, 'A');
    const std::vector<std::string> frames = {
        R"({"t":"send","to":")" + ben.id + R"(","kind":"msg","body":")" + sealed("1") + R"(","rid":"abc"})",
        R"({"t":"watch","accounts":["x",1,null,{},[],")" + ben.id + R"("]})",
        R"({"t":"ack","mids":["1","x",-1,"99999999999999999999999",{}]})",
        R"({"t":"status","invisible":"yes"})",
        R"({"t":"blob-new","size":1e300,"rid":"a"})",
        R"({"t":"blob-new","size":-9223372036854775808,"rid":"a"})",
        R"({"t":"pad-join","pad":")" + pad + R"(","seed":7})",
        R"({"t":"pad-op","pad":")" + pad + R"(","base":0,"op":[9223372036854775807,9223372036854775807,2]})",
        R"({"t":"pad-op","pad":")" + pad + R"(","base":18446744073709551615,"op":[]})",
        R"({"t":"pad-sel","pad":")" + pad + R"(","sel":[-1,99999999999999999999]})",
        R"({"t":"call-new","room":[],"pub":{},"sig":0,"rid":"a"})",
        R"({"t":{"t":"t"},"rid":"a"})",
        R"({"t":"send","rid":)" + std::string(100'000, '[') + std::string(100'000, ']') + "}",
    };
    for (const auto& frame : frames) {
        for (std::size_t cut = 0; cut < std::min<std::size_t>(frame.size(), 60); ++cut)
            client.send_text(std::string_view(frame).substr(0, cut));
        client.send_text(frame);
    }
    client.sync();

    TestClient stranger(server->port());
    stranger.send({{"t", "join"}, {"room", nullptr}, {"peer", 1}, {"pub", ""}, {"host", "x"}});
    EXPECT_TRUE(stranger.is_ended());
    EXPECT_EQ(connect(ben).next().text("from"), anna.id);
}

TEST_F(Abuse, AFrameTooLargeEndsItsConnectionOnly) {
    auto client = connect(anna), other = connect(ben);
    client.send_text(std::string(1'048'577, ' '));
    EXPECT_TRUE(client.is_ended());
    other.sync();
}

TEST_F(Abuse, WhoNeverReadsIsCutOff) {
    auto client = connect(anna);
    for (int i = 0; i < 40; ++i)
        client.send({{"t", "pad-join"}, {"pad", std::string(43, 'A')}, {"seed", std::string(150'000, '\1')}});
    std::this_thread::sleep_for(100ms);
    EXPECT_FALSE(client.try_ask({{"t", "nothing"}}));
}

TEST_F(Abuse, ASlowReaderIsToldThatItFellBehind) {
    const std::string pad(43, 'A'), large(150'000, '\1');
    auto client = connect(anna), slow = connect(ben);
    for (auto* editor : {&slow, &client}) {
        editor->send({{"t", "pad-join"}, {"pad", pad}, {"seed", large}});
        editor->next();
    }
    for (int i = 0; i < 40; ++i)
        client.send({{"t", "pad-op"}, {"pad", pad}, {"base", i}, {"op", json::Array{large, -150'000}}});
    client.sync();
    EXPECT_TRUE(hears(slow, "code", "behind"));
    slow.sync();

    const auto room = Room::generate(false);
    const auto join = [&](std::string_view id) {
        TestClient peer(server->port());
        const auto proof = sign_join(room, peer.nonce());
        peer.send({{"t", "join"}, {"room", room.id}, {"peer", id}, {"pub", proof.pub}, {"sig", proof.sig}});
        peer.next();
        return peer;
    };
    auto victim = join("victim"), flood = join("flood");
    for (int i = 0; i < 40; ++i)
        flood.send({{"t", "signal"}, {"to", "victim"}, {"data", large}});
    flood.send({{"t", "ping"}});
    EXPECT_EQ(flood.next().text("t"), "pong");
    victim.send({{"t", "ping"}});
    EXPECT_TRUE(hears(victim, "t", "pong"));
}

/// Each could push its 8 MB into the server's memory.
TEST_F(Abuse, ManyWhoNeverReadAreRemovedFromTheirNote) {
    const std::string pad(43, 'A'), large(150'000, '\1');
    std::vector<TestClient> idle;
    for (int i = 0; i < 12; ++i) {
        idle.push_back(connect(Person()));
        for (int times = 0; times < 8; ++times)
            idle.back().send({{"t", "pad-join"}, {"pad", pad}, {"seed", large}});
    }
    auto client = connect(anna);
    client.send({{"t", "pad-join"}, {"pad", pad}, {"seed", ""}});
    client.sync();
    EXPECT_TRUE(hears(idle.front(), "code", "behind"));
}

/// They are cheap to open. Whoever comes after them still gets in, here and to calls.
TEST_F(Abuse, NewConnectionsReplaceSilentOnes) {
    namespace asio = boost::asio;
    asio::io_context context;
    std::vector<asio::ip::tcp::socket> silent;
    for (const auto& [port, count] :
         {std::pair(server->port(), 600), std::pair(server->call_signal_port(), 110)}) {
        for (int i = 0; i < count; ++i)
            silent.emplace_back(context).connect({asio::ip::address_v4::loopback(), port});
        asio::ip::tcp::socket guest(context);
        guest.connect({asio::ip::address_v4::loopback(), port});
        asio::write(guest, asio::buffer(std::string("GET / HTTP/1.1\r\nHost: a\r\n\r\n")));
        std::array<char, 8> answer{};
        boost::system::error_code error;
        asio::read(guest, asio::buffer(answer), error);
        EXPECT_EQ(std::string_view(answer.data(), answer.size()), "HTTP/1.1") << port << error.message();
    }
    connect(anna).sync();
}

TEST_F(Abuse, SilentConnectionsEnd) {
    server.reset();
    options.limits.sign_in_ms = 200;
    options.limits.idle_ms = 600;
    start();
    TestClient stranger(server->port());
    auto client = connect(anna), idle = connect(ben);
    EXPECT_TRUE(stranger.is_ended(500ms));
    for (int i = 0; i < 10; ++i) {
        std::this_thread::sleep_for(100ms);
        client.sync();
    }
    EXPECT_TRUE(idle.is_ended(100ms));
    EXPECT_FALSE(client.is_ended(10ms));
}

TEST_F(Abuse, SurvivesRequestsThatAreNoHttp) {
    namespace asio = boost::asio;
    asio::io_context context;
    for (std::string text :
         {std::string("GET /ws HTTP/1.1\r\nUpgrade: websocket\r\nConnection: upgrade\r\n\r\n"),
          std::string(20'000, 'a'), std::string("\0\xff\r\n\r\n", 6),
          std::string("PUT /blob/x HTTP/1.1\r\nContent-Length: 99999999999999999999\r\n\r\n"),
          std::string("PUT /blob/x HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\nzz\r\n")}) {
        asio::ip::tcp::socket socket(context);
        socket.connect({asio::ip::address_v4::loopback(), server->port()});
        boost::system::error_code error;
        asio::write(socket, asio::buffer(text), error);
        socket.shutdown(asio::ip::tcp::socket::shutdown_send, error);
        std::string answer;
        asio::read(socket, asio::dynamic_buffer(answer), error); // until the server closes the connection
        EXPECT_TRUE(answer.empty() || answer.starts_with("HTTP/1.1 4")) << answer;
    }
    EXPECT_EQ(http(server->port(), "GET", "/healthz").status, 200U);
}

} // namespace velmo::server::test
