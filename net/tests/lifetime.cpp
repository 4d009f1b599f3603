#include "net/tests/client_test.h"

#include <csignal>
#include <spawn.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace velmo::net {

using testing::ElementsAre;

TEST_F(NetClientTest, StopsAndStartsAgain) {
    auto peer = go_online();
    auto reply = begin(client->request({{"t", "x"}}, 5s));
    peer.read_frame();
    client->stop();
    EXPECT_EQ(client->link_state(), LinkState::Offline);
    EXPECT_EQ(describe(reply.get()), "offline");
    EXPECT_THROW(peer.read(), std::runtime_error); // closed without a goodbye
    client->stop();

    client->start();
    auto next = server.accept_open();
    next.log_in();
    EXPECT_THAT(events(4), ElementsAre("offline", "connecting", "online", "ready"));
}

TEST_F(NetClientTest, EndsPendingRequestsWhenDestroyed) {
    auto peer = go_online();
    auto reply = begin(client->request({{"t", "x"}}, 5s));
    auto event = begin(client->next_event());
    client.reset();
    EXPECT_EQ(describe(reply.get()), "offline");
    EXPECT_FALSE(event.get().has_value());
}

TEST_F(NetClientTest, LeavesNoConnectionToProgramsStartedMeanwhile) {
    auto peer = go_online();
    pid_t program = 0;
    std::string name = "sleep", duration = "60";
    std::array<char*, 3> command = {name.data(), duration.data(), nullptr};
    ASSERT_EQ(posix_spawnp(&program, name.c_str(), nullptr, nullptr, command.data(), environ), 0);
    client->stop();
    EXPECT_TRUE(peer.ended());
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
}

/// Stops, starts and destroys several clients at arbitrary moments, with a server that doesn't cooperate.
TEST_F(NetClientTest, CanBeDestroyedAtAnyMoment) {
    std::atomic<bool> done = false;
    auto serving = std::async(std::launch::async, [&] {
        for (int i = 0; !done; ++i) {
            try {
                auto peer = server.accept();
                if (i % 4 == 0)
                    continue;
                peer.upgrade();
                if (i % 4 == 1)
                    continue;
                peer.log_in();
                if (i % 4 == 2)
                    peer.ended();
            } catch (const std::runtime_error&) {
                continue; // the client is already gone
            }
        }
    });

    std::vector<std::thread> users(4);
    for (int user = 0; user < 4; ++user) {
        users[user] = std::thread([&, user] {
            for (int round = 0; round < 100; ++round) {
                NetClient one(pool.get_executor(), server.url(), identity, short_times());
                one.start();
                std::vector<std::future<Reply>> replies;
                for (int step = 0; step < (user * 7 + round) % 11; ++step) {
                    std::this_thread::sleep_for(std::chrono::microseconds(200 * (round % 5)));
                    replies.push_back(begin(one.request({{"t", "x"}}, 1ms)));
                    one.queue_ack("m");
                    if (step % 4 == 3) {
                        one.stop();
                        one.start();
                    }
                }
            }
        });
    }
    for (auto& user : users)
        user.join();
    done = true;
    server.stop();
    serving.get();
}

} // namespace velmo::net
