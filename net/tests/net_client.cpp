#include "net/tests/client_test.h"

#include <fmt/format.h>

namespace velmo::net {
namespace {

using testing::ElementsAre;

std::string reply_to(const json::Object& request, std::string_view rest) {
    return fmt::format(R"({{"rid":"{}",{}}})", request.text("rid").value_or(""), rest);
}

} // namespace

TEST_F(NetClientTest, OpensASessionWithTheUsersVisibilityAndWatchedPeople) {
    make_client();
    client->set_invisible(true);
    client->watch({"a", "b", "c"});
    client->start();
    client->start(); // changes nothing

    auto peer = server.accept();
    auto request = peer.upgrade();
    std::vector<std::string> headers;
    for (std::size_t line = 0; line + 2 < request.size(); line = request.find("\r\n", line) + 2)
        headers.push_back(request.substr(line, request.find_first_of(":\r", line) - line));
    EXPECT_THAT(headers, testing::UnorderedElementsAre("GET /ws HTTP/1.1", "Host", "Upgrade", "Connection",
                                                       "Sec-WebSocket-Key", "Sec-WebSocket-Version"));
    EXPECT_EQ(event(), "connecting");
    EXPECT_FALSE(client->limits());

    peer.log_in(R"({"t":"ready","account":"me","tier":"free","limits":{"max_body":6144}})");
    EXPECT_EQ(json::write(peer.read_frame()), R"({"t":"status","invisible":true})");
    EXPECT_EQ(json::write(peer.read_frame()), R"({"t":"watch","accounts":["a","b","c"]})");
    EXPECT_THAT(events(2), ElementsAre("online", "ready"));
    EXPECT_EQ(client->limits()->max_body, 6144);
    EXPECT_EQ(client->session_nonce(), "once");

    client->set_invisible(true); // changes nothing
    client->watch({});
    client->set_invisible(false);
    EXPECT_EQ(json::write(peer.read_frame()), R"({"t":"watch","accounts":[]})");
    EXPECT_EQ(json::write(peer.read_frame()), R"({"t":"status","invisible":false})");
}

TEST_F(NetClientTest, GivesEachRequestExactlyOneReply) {
    auto peer = go_online();
    struct {
        std::string_view answer, result;
    } cases[] = {
        {R"("t":"ok")", "ok"},
        {R"("t":"error","code":"rate")", "server: rate"},
        {R"("t":"error","code":7)", "server: error"},
        {R"("t":"msg","from":"a","body":"aGk")", "msg"},
    };
    for (const auto& [answer, result] : cases) {
        auto reply = begin(client->request({{"t", "blob-new"}, {"size", 5}}, 5s));
        auto request = peer.read_frame();
        EXPECT_EQ(request.members().back().first, "rid");
        peer.send(reply_to(request, answer));
        EXPECT_EQ(describe(reply.get()), result);
        peer.send(reply_to(request, R"("t":"again")"));
        EXPECT_EQ(event(), "other again"); // and no event for the first answer
    }

    auto reply = begin(client->request({{"t", "x"}}, 5s));
    peer.send(reply_to(peer.read_frame(), R"("t":"tier","limits":{"max_body":7})"));
    EXPECT_EQ(describe(reply.get()), "tier");
    EXPECT_EQ(event(), "limits");
    EXPECT_EQ(client->limits()->max_body, 7);
}

TEST_F(NetClientTest, FailsRequestsThatNobodyAnswers) {
    make_client();
    EXPECT_EQ(describe(begin(client->request({{"t", "x"}}, 5s)).get()), "offline");

    auto peer = go_online();
    EXPECT_EQ(describe(begin(client->request({{"t", "x"}}, 30ms)).get()), "timed out");
    peer.send(reply_to(peer.read_frame(), R"("t":"late")"));
    EXPECT_EQ(event(), "other late");

    // The frame is sent immediately; its answer can be awaited later.
    auto first = client->send_envelope("b", "msg", bytes_of("hi"), {{"notify", true}});
    auto second = begin(client->request({{"t", "second"}}, 5s));
    const auto frame = peer.read_frame();
    EXPECT_EQ(json::write(frame),
              fmt::format(R"({{"t":"send","to":"b","kind":"msg","body":"aGk","notify":true,"rid":"{}"}})",
                          frame.text("rid").value()));
    EXPECT_EQ(peer.read_frame().text("t"), "second");
    peer.write(Peer::encode(Peer::Close, ""));
    EXPECT_EQ(describe(begin(std::move(first)).get()), "offline");
    EXPECT_EQ(describe(second.get()), "offline");
    EXPECT_EQ(event(), "offline");
    EXPECT_FALSE(client->limits());
    EXPECT_FALSE(client->session_nonce());
}

TEST_F(NetClientTest, RefusesFramesThatAreTooLargeForTheServer) {
    auto peer = go_online();
    const Bytes large(1 << 20);
    EXPECT_EQ(describe(begin(client->send_envelope("b", "msg", large)).get()), "server: too_big");
    client->send({{"t", "next"}});
    EXPECT_EQ(peer.read_frame().text("t"), "next");
}

TEST_F(NetClientTest, SendsAcknowledgementsTogether) {
    auto peer = go_online();
    for (int i = 0; i < 2500; ++i)
        client->queue_ack(std::to_string(i));
    int next = 0;
    for (std::size_t size : {1000, 1000, 500}) {
        auto ack = peer.read_frame();
        ASSERT_EQ(ack.text("t"), "ack");
        ASSERT_EQ(ack.array("mids")->size(), size);
        for (const auto& mid : *ack.array("mids"))
            ASSERT_EQ(*mid.as_text(), std::to_string(next++));
    }
}

} // namespace velmo::net
