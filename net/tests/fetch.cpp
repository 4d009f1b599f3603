/*
 * Tests fetch() against a server that reads one request and replies with prepared bytes, both for
 * complete answers and for failures.
 */
#include "net/fetch.h"

#include "net/tests/scripted_server.h"

#include <gtest/gtest.h>

#include <thread>

namespace velmo::net {

using namespace std::chrono_literals;

TEST(Fetch, ReturnsADocumentOrTheReasonForItsFailure) {
    ScriptedServer site;
    const auto ask = [&](std::string_view answer) {
        // fetch() blocks until it has a result, so the server needs its own thread.
        std::thread server([&] {
            auto peer = site.accept();
            std::string request;
            while (!request.ends_with("\r\n\r\n"))
                request += peer.read_bytes(1);
            EXPECT_TRUE(request.starts_with("GET /ws/version.json?a HTTP/1.1\r\n")) << request;
            EXPECT_TRUE(request.contains("User-Agent: velmo/"));
            peer.write(answer);
            // An empty answer means silence: the peer waits until the client leaves, which the
            // limit of 200 ms brings about.
            if (answer.empty())
                EXPECT_TRUE(peer.ended());
        });
        auto fetched = fetch(site.url("http") + "/version.json?a", 70'000, answer.empty() ? 200ms : 20s);
        server.join();
        return fetched;
    };
    // A status such as 404 is still a document, not an error.
    const auto whole = ask("HTTP/1.1 404 Not Found\r\nContent-Length: 2\r\n\r\nno");
    ASSERT_TRUE(whole);
    EXPECT_EQ(whole->status, 404);
    EXPECT_EQ(text_of(whole->body), "no");
    // Two of 20 promised bytes arrive; the next answer announces one byte more than the 70,000
    // allowed.
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: 20\r\n\r\nno").error().kind, HttpError::BrokeOff);
    EXPECT_EQ(ask("HTTP/1.1 200 OK\r\nContent-Length: 70001\r\n\r\n").error().kind, HttpError::BrokeOff);
    EXPECT_EQ(ask("").error().kind, HttpError::Silent);
    EXPECT_EQ(fetch("http://127.0.0.1:9/", 1, 20s).error().kind, HttpError::Unreachable);
    EXPECT_EQ(fetch("ftp://velmo.example/", 1, 20s).error().kind, HttpError::Unreachable);
}

} // namespace velmo::net
