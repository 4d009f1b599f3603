#include "server/tests/control_client.h"
#include "server/tests/fixture.h"

#include <thread>

namespace velmo::server::test {

using Ending = ServerHooks::Ending;
using Hooks = ServerTest;

TEST_F(Hooks, RefuseDelayAndRepeatMessages) {
    auto from = connect(anna);
    server->hooks().refuse("send", 2, "rate");
    EXPECT_EQ(from.outcome(message(ben.id, "1")), "rate");
    EXPECT_EQ(from.outcome(message(ben.id, "1")), "rate");
    EXPECT_EQ(from.outcome(message(ben.id, "1")), "ok");

    auto to = connect(ben);
    auto first = to.next();
    EXPECT_TRUE(server->hooks().deliver_again(ben.id));
    EXPECT_EQ(to.next().text("mid"), first.text("mid"));

    server->hooks().delay_frames(150ms);
    to.send({{"t", "ping"}});
    EXPECT_TRUE(to.hears_nothing(100ms));
    EXPECT_EQ(to.next().text("t"), "pong");
    server->hooks().delay_frames(0ms);

    server->hooks().ignore_acks(true);
    json::Object ack = {{"t", "ack"}, {"mids", json::Array{first.text("mid")}}};
    to.send(ack);
    to.sync();
    auto stored = server->hooks().stored();
    ASSERT_EQ(stored.size(), 1U);
    EXPECT_EQ(stored[0].mid, first.text("mid"));
    EXPECT_EQ(stored[0].to, ben.id);
    server->hooks().ignore_acks(false);
    to.send(ack);
    to.sync();
    EXPECT_TRUE(server->hooks().stored().empty());
}

TEST_F(Hooks, EndSessionsInThreeWays) {
    auto watcher = connect(anna);
    for (auto ending : {Ending::Close, Ending::Cut, Ending::Abandon}) {
        auto client = connect(ben);
        EXPECT_TRUE(server->hooks().drop(ben.id, ending));
        EXPECT_FALSE(server->hooks().drop(ben.id, ending));
        EXPECT_EQ(client.is_ended(200ms), ending != Ending::Abandon);
    }
}

TEST_F(Hooks, FreezeAndThawTheServer) {
    auto client = connect(anna);
    server->hooks().freeze();
    client.send({{"t", "ping"}});
    EXPECT_TRUE(client.hears_nothing());
    server->hooks().thaw();
    EXPECT_EQ(client.next().text("t"), "pong");
    server->hooks().freeze(); // and it can still be stopped
}

TEST_F(Hooks, SurviveFreezingAndThawingAtTheSameTime) {
    std::jthread other([&](const std::stop_token& end) {
        while (!end.stop_requested())
            server->hooks().thaw();
    });
    for (int i = 0; i < 1000; ++i)
        server->hooks().freeze();
    other.request_stop();
    other.join();
    server->hooks().thaw();
    connect(anna).sync();
}

TEST_F(Hooks, TakeCommandsOnASecondPort) {
    server.reset();
    options.control_port = 0;
    start();
    auto client = connect(anna);
    ControlClient command(server->control_port());
    EXPECT_EQ(command("refuse send 1 limit"), "ok");
    EXPECT_EQ(client.outcome(message(ben.id, "1")), "limit");
    EXPECT_EQ(command("limit offline_per_day 7"), "ok");
    EXPECT_EQ(client.next().object("limits")->integer("offline_per_day"), 7);
    EXPECT_EQ(command("limit nonsense 7"), "error no such limit");
    EXPECT_EQ(command("freeze"), "ok");
    EXPECT_EQ(command("stored"), "error frozen");
    EXPECT_EQ(command("thaw"), "ok");
    EXPECT_EQ(command("stored"), "ok []");
    EXPECT_EQ(command("drop " + anna.id + " cut"), "ok");
    EXPECT_TRUE(client.is_ended());
}

} // namespace velmo::server::test
