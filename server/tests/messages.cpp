#include "server/tests/fixture.h"

#include <fmt/format.h>

namespace velmo::server::test {

namespace {

/// The contents of the next messages, in their order.
std::vector<std::string> take(TestClient& client, std::size_t count) {
    std::vector<std::string> contents;
    while (contents.size() < count) {
        auto frame = client.next();
        if (frame.text("t") != "msg")
            break;
        contents.push_back(content_of(frame));
    }
    return contents;
}

void acknowledge(TestClient& client, const json::Object& message) {
    client.send({{"t", "ack"}, {"mids", json::Array{message.text("mid")}}});
    client.sync();
}

} // namespace

using Messages = ServerTest;

TEST_F(Messages, ComeAgainInEachSessionUntilTheyAreAcknowledged) {
    auto from = connect(anna);
    for (int i = 0; i < 5; ++i)
        EXPECT_EQ(from.outcome(message(ben.id, fmt::format("message {}", i))), "ok");

    auto first = connect(ben);
    auto oldest = first.next();
    EXPECT_EQ(oldest.text("from"), anna.id);
    EXPECT_EQ(oldest.text("kind"), "msg");
    EXPECT_EQ(content_of(oldest), "message 0");
    EXPECT_EQ(take(first, 4).back(), "message 4");

    // Acknowledging somebody else's message changes nothing.
    acknowledge(from, oldest);
    auto second = connect(ben);
    auto again = second.next();
    EXPECT_EQ(again.text("mid"), oldest.text("mid"));
    EXPECT_EQ(again.integer("ts"), oldest.integer("ts"));
    acknowledge(second, again);

    restart();
    auto third = connect(ben);
    EXPECT_EQ(take(third, 4), (std::vector<std::string>{"message 1", "message 2", "message 3", "message 4"}));
    EXPECT_TRUE(third.hears_nothing());
}

} // namespace velmo::server::test
