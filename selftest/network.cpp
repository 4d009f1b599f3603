#include "core/try.h"
#include "net/http_client.h"
#include "net/resolve.h"
#include "net/stream.h"
#include "net/web_socket.h"
#include "selftest/checks.h"
#include "selftest/http_date.h"
#include "selftest/stun_client.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/use_future.hpp>
#include <fmt/format.h>

#include <algorithm>
#include <cmath>

namespace velmo::selftest {
namespace {

using namespace std::chrono_literals;
namespace asio = net::asio;

constexpr auto http_patience = 8s;
constexpr auto not_stun = "not a STUN answer";

/// Runs coroutines one after the other, each to its end, on the calling thread.
class Network {
public:
    template <class T> T wait(asio::awaitable<T> work) {
        m_context.restart();
        auto result = asio::co_spawn(m_context, std::move(work), asio::use_future);
        m_context.run();
        return result.get();
    }
    /// Returns nothing if the work takes longer than the limit.
    template <class T> std::optional<T> wait(std::chrono::seconds limit, asio::awaitable<T> work) {
        return wait(net::within(limit, std::move(work)));
    }

private:
    asio::io_context m_context;
};

Finding look_up(Network& network, const std::string& host) {
    const auto found = network.wait(5s, net::resolve(host, "443"));
    if (!found)
        return std::unexpected("the server's name: no answer in 5 s");
    if (!*found)
        return std::unexpected("the server's name: " + found->error());
    const auto old = std::ranges::count_if(**found, [](const auto& each) { return each.address().is_v4(); });
    return fmt::format("the server's name: {} IPv4, {} IPv6 addresses", old, std::ssize(**found) - old);
}

/// The reported time is that of the handshake alone.
void open_web_socket(Network& network, const std::string& server, CheckList& checks) {
    const bool tls = server.starts_with("wss:");
    const auto* name = tls ? "server (TLS, WebSocket)" : "server (WebSocket)";
    const Stopwatch watch;
    auto socket = network.wait(10s, net::connect(server, {}));
    const auto took = watch.ms();
    if (!socket)
        return checks.add(name, Outcome::Fail, {}, "no answer in 10 s");
    if (!*socket)
        return checks.add(name, Outcome::Fail, took, std::move(socket->error().why));
    network.wait(2s, (*socket)->close());
    checks.add(name, Outcome::Ok, took,
               tls ? "handshake done, closed" : "handshake done (no TLS: a dev server), closed");
}

Finding ask_stun(Network& network, const std::string& host) {
    const auto answer = network.wait(ask_stun_server(host));
    if (!answer)
        return std::unexpected(answer.error());
    if (*answer == StunAnswer::NotStun)
        return std::unexpected(not_stun);
    return *answer == StunAnswer::AnsweredWithAddress ? "answered, with our public address" : "answered";
}

Finding reach_turn(Network& network, const std::string& host) {
    const auto connection = network.wait(5s, net::Stream::connect(host, "3478", nullptr));
    if (!connection)
        return std::unexpected("no answer in 5 s");
    if (!*connection)
        return std::unexpected(connection->error());
    return "reachable";
}

/// A server without TLS is there to try velmo with: when nobody answers at a usual port, it has no relay, or
/// holds its calls on another port.
void check_beside(const std::string& name, std::string_view missing, bool tls, CheckList& checks,
                  const std::function<Finding()>& check) {
    CheckList found;
    found.time(name, check);
    auto [_, outcome, took, detail] = found.all().front();
    if (outcome == Outcome::Fail && !tls && detail != not_stun) {
        outcome = Outcome::Skip;
        detail = fmt::format("a dev server without {}: {}", missing, detail);
    }
    checks.add(name, outcome, took, std::move(detail));
}

std::string describe(const net::HttpError& error) {
    switch (error.kind) {
    case net::HttpError::Silent:
        return "timed out";
    case net::HttpError::Unreachable:
        return "can't connect: " + error.text;
    case net::HttpError::BrokeOff:
        return "failed: " + error.text;
    }
    return "failed";
}

std::expected<net::HttpReply, std::string> get(Network& network, const std::string& site, std::string path) {
    net::HttpClient client(site, {}, http_patience);
    auto reply = network.wait(http_patience, client.ask_for_head({.method = "GET", .path = std::move(path)}));
    if (!reply)
        return std::unexpected(describe({net::HttpError::Silent, {}}));
    if (!*reply)
        return std::unexpected(describe(reply->error()));
    return std::move(**reply);
}

/// The host of the media server for calls: the account server's own, or a separate name beside it.
std::string media_site(const std::string& server, const std::string& host) {
    boost::system::error_code is_name;
    const auto address = asio::ip::make_address(host, is_name);
    if (server.starts_with("wss:") && is_name && host != "localhost")
        return "https://lk." + host;
    const bool has_colons = !is_name && address.is_v6();
    return "http://" + (has_colons ? '[' + host + ']' : host) + ":7880";
}

void compare_clocks(Network& network, const std::string& server, CheckList& checks) {
    constexpr auto name = "clock";
    const auto start = std::chrono::system_clock::now().time_since_epoch();
    const Stopwatch watch;
    const auto reply = get(network, net::http_base_url(server), "/healthz");
    const auto took = watch.ms();
    if (!reply)
        return checks.add(name, Outcome::Fail, took, reply.error());
    const auto theirs = parse_http_date(reply->date);
    if (!theirs)
        return checks.add(name, Outcome::Skip, took, "the server gave no Date");
    // Our time in the middle of the exchange.
    const auto ours = std::chrono::duration<double>(start).count() + took / 2000;
    const auto ahead = ours - static_cast<double>(*theirs);
    checks.add(
        name, std::abs(ahead) > 120 ? Outcome::Fail : Outcome::Ok, took,
        fmt::format("{:.0f} s {} the server's (±1 s)", std::abs(ahead), ahead < 0 ? "behind" : "ahead of"));
}

} // namespace

void check_network(const std::string& server, CheckList& checks) {
    Network network;
    const auto host = net::host_of(server);
    checks.time("DNS", [&] { return look_up(network, host); });
    open_web_socket(network, server, checks);
    const bool tls = server.starts_with("wss:");
    check_beside("STUN (UDP 3478)", "a relay", tls, checks, [&] { return ask_stun(network, host); });
    check_beside("TURN (TCP 3478)", "a relay", tls, checks, [&] { return reach_turn(network, host); });
    const auto media = media_site(server, host);
    const auto* media_name = media.starts_with("https") ? "LiveKit (TLS)" : "LiveKit";
    check_beside(media_name, "calls on port 7880", tls, checks, [&]() -> Finding {
        return fmt::format("reachable (HTTP {})", TRY(get(network, media, "/")).status);
    });
    compare_clocks(network, server, checks);
}

} // namespace velmo::selftest
