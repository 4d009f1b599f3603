/*
 * A fixture that runs a NetClient on a thread pool against a scripted server, while the test's own
 * thread plays the server and waits for events. event() takes the client's next event and
 * describe() shortens it to a string, so that a test can compare whole sequences. Tests that need
 * special settings call make_client() and start the client themselves; the others use go_online().
 */
#pragma once
#include "core/secret.h"
#include "net/net_client.h"
#include "net/tasks.h"
#include "net/tests/scripted_server.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/thread_pool.hpp>
#include <boost/asio/use_future.hpp>

#include <algorithm>
#include <array>
#include <gmock/gmock.h>

namespace velmo::net {

using namespace std::chrono_literals;

/// Short times, so that no test waits for long.
inline LinkSettings short_times() {
    LinkSettings settings;
    settings.times.first_wait = 20ms;
    settings.times.longest_wait = 100ms;
    settings.times.gather_acks = 20ms;
    return settings;
}

/// A client with its own threads, and the server it talks to.
class NetClientTest : public testing::Test {
protected:
    // The client goes first, since join() waits until the pool has no work left and a running
    // client could keep it busy.
    ~NetClientTest() override {
        client.reset();
        pool.join();
    }

    void make_client(LinkSettings settings = short_times()) {
        client =
            std::make_unique<NetClient>(pool.get_executor(), server.url(), identity, std::move(settings));
    }

    /// Starts a client, accepts its session and takes the resulting events.
    Peer go_online(std::string_view ready = R"({"t":"ready","account":"a"})") {
        make_client();
        client->start();
        auto peer = server.accept_open();
        peer.log_in(ready);
        // Taking these three here means that the next event() returns what the test itself causes.
        EXPECT_THAT(events(3), testing::ElementsAre("connecting", "online", "ready"));
        return peer;
    }

    template <class T> std::future<T> begin(asio::awaitable<T> work) {
        return asio::co_spawn(pool, std::move(work), asio::use_future);
    }

    std::string event() {
        // There are two ways to get nothing: the outer optional is empty after five seconds, the
        // inner one if the client has no event to give. Either way the comparison fails instead of
        // the test hanging.
        auto next = begin(within(5s, client->next_event())).get();
        if (!next || !*next)
            return "no event";
        return describe(**next);
    }

    std::vector<std::string> events(int count) {
        std::vector<std::string> all(count);
        std::ranges::generate(all, [&] { return event(); });
        return all;
    }

    static std::string describe(const NetEvent& event) {
        // The state's number is the index, so the names must stay in the order of the enumeration.
        if (const auto* link = std::get_if<link_event::Link>(&event))
            return std::array{"offline", "connecting", "online"}[static_cast<int>(link->state)];
        if (const auto* message = std::get_if<link_event::Message>(&event))
            return "message " + std::string(text_of(message->body));
        if (const auto* presence = std::get_if<link_event::Presence>(&event))
            return "presence " + presence->account;
        if (const auto* other = std::get_if<link_event::Other>(&event))
            return "other " + std::string(other->frame.text("t").value_or(""));
        return std::holds_alternative<link_event::Ready>(event) ? "ready" : "limits";
    }

    // A reply without a text in "t" becomes an empty string, a failed one its error message.
    static std::string describe(const Reply& reply) {
        return reply ? std::string(reply->text("t").value_or("")) : reply.error().message();
    }

    asio::thread_pool pool{2};
    ScriptedServer server;
    Identity identity = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
    std::unique_ptr<NetClient> client;
};

} // namespace velmo::net
