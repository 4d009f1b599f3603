#include "net/http_client.h"

#include "net/tests/client_test.h"

#include <boost/asio/strand.hpp>
#include <fmt/format.h>

namespace velmo::net {
namespace {

using testing::HasSubstr;

struct HttpClientTest : testing::Test {
    ~HttpClientTest() override { pool.join(); }

    auto ask(HttpRequest request, std::size_t largest_body = 0) {
        return asio::co_spawn(strand, http.ask(std::move(request), largest_body), asio::use_future);
    }
    static std::string answer(std::string_view status, std::string_view body, std::string_view more = {}) {
        return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n{}\r\n{}", status, body.size(), more, body);
    }

    asio::thread_pool pool{2};
    asio::any_io_executor strand = asio::make_strand(pool.get_executor());
    ScriptedServer server;
    HttpClient http{server.url("http"), {}, 300ms};
};

TEST_F(HttpClientTest, KeepsItsConnectionAsLongAsTheServerDoes) {
    auto first = ask({.method = "PUT", .path = "/blob/a", .headers = {{"X", "1"}}, .body = {'h', 'i'}});
    {
        auto peer = server.accept();
        const auto head = peer.read_head();
        EXPECT_THAT(head, HasSubstr("PUT /blob/a HTTP/1.1\r\n"));
        EXPECT_THAT(head, HasSubstr("X: 1\r\n"));
        EXPECT_THAT(head, HasSubstr("Content-Length: 2\r\n"));
        peer.write(answer("200 OK", ""));
        EXPECT_EQ(first.get()->status, 200);

        auto second = ask({.method = "GET", .path = "/b"}, 5);
        EXPECT_THAT(peer.read_head(), HasSubstr("hiGET /b "));
        peer.write(answer("404 Not Found", "gone", "Connection: close\r\nDate: today\r\n"));
        const auto reply = second.get();
        EXPECT_EQ(reply->status, 404);
        EXPECT_EQ(text_of(reply->body), "gone");
        EXPECT_EQ(reply->date, "today");
    }
    auto third = ask({.method = "GET", .path = "/c"});
    auto peer = server.accept();
    peer.read_head();
    peer.write(answer("200 OK", ""));
    EXPECT_EQ(third.get()->status, 200);
}

TEST_F(HttpClientTest, DoesntWaitForASilentServerNorReadWithoutEnd) {
    auto silent = ask({.method = "GET", .path = "/"});
    auto peer = server.accept();
    peer.read_head();
    peer.write("HTTP/1.1 200 OK\r\n");
    EXPECT_EQ(silent.get().error().kind, HttpError::Silent);

    auto endless = ask({.method = "GET", .path = "/"}, 70'000);
    auto other = server.accept();
    other.read_head();
    other.write("HTTP/1.1 200 OK\r\nContent-Length: 70001\r\n\r\n");
    EXPECT_EQ(endless.get().error().kind, HttpError::BrokeOff);
}

TEST_F(HttpClientTest, RejectsLineBreaksInPathAndHeaders) {
    EXPECT_FALSE(ask({.method = "GET", .path = "/ HTTP/1.1\r\nX: 1"}).get());
    EXPECT_FALSE(ask({.method = "GET", .path = "/", .headers = {{"token", "a\r\nX: 1"}}}).get());
}

} // namespace
} // namespace velmo::net
