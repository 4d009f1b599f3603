#include "core/secret.h"
#include "net/tests/scripted_server.h"
#include "platform/tests/temporary_folder.h"
#include "selftest/checks.h"
#include "selftest/http_date.h"
#include "selftest/stun_client.h"
#include "server/server.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ip/udp.hpp>
#include <fmt/chrono.h>

#include <gmock/gmock.h>
#include <map>
#include <thread>
#include <unistd.h>

namespace velmo::selftest {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using asio::ip::udp;
using testing::EndsWith;
using testing::StartsWith;

/// An address of this machine that no parallel run of these tests uses; some ports can't be chosen.
std::string own_address() {
    const auto id = static_cast<unsigned>(::getpid());
    return fmt::format("127.{}.{}.{}", 64 + (id >> 16U) % 64, (id >> 8U) % 256, id % 256);
}

/// The results by name, as "OK: detail".
std::map<std::string, std::string> check(const std::string& server) {
    CheckList checks;
    check_network(server, checks);
    std::map<std::string, std::string> lines;
    for (const auto& line : checks.all())
        lines[line.name] = (line.outcome == Outcome::Ok     ? "OK: "
                            : line.outcome == Outcome::Fail ? "FAIL: "
                                                            : "SKIP: ") +
                           line.detail;
    EXPECT_EQ(checks.all().size(), 6);
    return lines;
}

Bytes stun_answer(const StunTransaction& transaction, Bytes attributes = {}) {
    Bytes answer{1, 1, 0, static_cast<std::uint8_t>(attributes.size()), 0x21, 0x12, 0xA4, 0x42};
    answer.insert(answer.end(), transaction.begin(), transaction.end());
    answer.insert(answer.end(), attributes.begin(), attributes.end());
    return answer;
}

/// Answers one request on the STUN port.
class StunServer {
public:
    explicit StunServer(const std::string& address)
        : m_socket(m_context, udp::endpoint(asio::ip::make_address(address), 3478)), m_thread([this] {
              ByteArray<512> request;
              udp::endpoint client;
              const auto size = m_socket.receive_from(asio::buffer(request), client);
              EXPECT_EQ(size, 20);
              StunTransaction transaction;
              std::ranges::copy(std::span(request).subspan(8, 12), transaction.begin());
              const Bytes address_attribute{0, 0x20, 0, 8, 0, 1, 2, 3, 4, 5, 6, 7};
              m_socket.send_to(asio::buffer(stun_answer(transaction, address_attribute)), client);
          }) {}

private:
    asio::io_context m_context;
    udp::socket m_socket;
    std::jthread m_thread;
};

} // namespace

TEST(Network, ReportsTheServerAndItsStunAndTurnPorts) {
    const auto address = own_address();
    const TemporaryFolder data;
    const auto server = Server::start({.data = data.path(), .address = address}).value();
    asio::io_context context;
    const tcp::acceptor turn(context, tcp::endpoint(asio::ip::make_address(address), 3478));
    const StunServer stun(address);

    auto lines = check(fmt::format("ws://{}:{}/ws", address, server->port()));
    EXPECT_EQ(lines["DNS"], "OK: the server's name: 1 IPv4, 0 IPv6 addresses");
    EXPECT_EQ(lines["server (WebSocket)"], "OK: handshake done (no TLS: a dev server), closed");
    EXPECT_EQ(lines["STUN (UDP 3478)"], "OK: answered, with our public address");
    EXPECT_EQ(lines["TURN (TCP 3478)"], "OK: reachable");
    EXPECT_THAT(lines["clock"], StartsWith("OK: "));
}

TEST(Network, ReportsWhatIsUnreachable) {
    auto lines = check("wss://" + own_address() + ":1/ws");
    EXPECT_EQ(lines["DNS"], "OK: the server's name: 1 IPv4, 0 IPv6 addresses");
    EXPECT_EQ(lines["server (TLS, WebSocket)"], "FAIL: Connection refused");
    EXPECT_EQ(lines["STUN (UDP 3478)"], "FAIL: no answer (UDP 3478 blocked?)");
    EXPECT_EQ(lines["TURN (TCP 3478)"], "FAIL: Connection refused");
    EXPECT_EQ(lines["LiveKit"], "FAIL: can't connect: Connection refused");
    EXPECT_EQ(lines["clock"], "FAIL: can't connect: Connection refused");

    lines = check("ws://" + own_address() + ":1/ws");
    EXPECT_EQ(lines["server (WebSocket)"], "FAIL: Connection refused");
    EXPECT_EQ(lines["STUN (UDP 3478)"], "SKIP: a dev server without a relay: no answer (UDP 3478 blocked?)");
    EXPECT_EQ(lines["TURN (TCP 3478)"], "SKIP: a dev server without a relay: Connection refused");
    EXPECT_EQ(lines["LiveKit"],
              "SKIP: a dev server without calls on port 7880: can't connect: Connection refused");

    lines = check("wss://velmo.invalid/ws");
    for (const auto& [name, line] : lines)
        EXPECT_THAT(line, StartsWith("FAIL: ")) << name;
    EXPECT_TRUE(lines.contains("LiveKit (TLS)"));
}

TEST(Network, ComparesTheClocks) {
    using namespace std::chrono;
    const std::tuple<seconds, const char*, const char*> cases[] = {
        {180s, "FAIL: 1", " s behind the server's (±1 s)"},
        {-60s, "OK: 6", " s ahead of the server's (±1 s)"},
    };
    for (const auto& [difference, begin, end] : cases) {
        net::ScriptedServer server;
        std::thread answering([&] {
            server.accept(); // and closes the WebSocket's connection
            auto peer = server.accept();
            EXPECT_THAT(peer.read_head(), StartsWith("GET /healthz "));
            const auto now = system_clock::to_time_t(system_clock::now() + difference);
            // The body never comes, and nobody may wait for it.
            peer.write(fmt::format(
                "HTTP/1.1 200 OK\r\nDate: {:%a, %d %b %Y %H:%M:%S} GMT\r\nContent-Length: 5000000000\r\n\r\n",
                fmt::gmtime(now)));
            EXPECT_TRUE(peer.ended());
        });
        auto lines = check(server.url());
        answering.join();
        EXPECT_THAT(lines["clock"], testing::AllOf(StartsWith(begin), EndsWith(end)));
        EXPECT_THAT(lines["server (WebSocket)"], StartsWith("FAIL: "));
    }
}

TEST(HttpDate, IsReadInItsOneForm) {
    const std::pair<const char*, std::optional<std::int64_t>> cases[] = {
        {"Sun, 06 Nov 1994 08:49:37 GMT", 784111777},
        {" Sun,  6 Nov 1994  8:49:37 GMT", 784111777},
        {"Thu, 01 Jan 1970 00:00:00 GMT", 0},
        {"Tue, 29 Feb 2000 00:00:00 GMT", 951782400},
        {"Mon, 30 Jun 2025 23:59:60 GMT", 1751328000},
        {"Sun, 06 Nov 1994 08:49:37 UTC", {}},
        {"Sun, 06 nov 1994 08:49:37 GMT", {}},
        {"06 Nov 1994 08:49:37 GMT", {}},
        {"Sun, 06 Nov 1994 08:49 GMT", {}},
        {"Sun, 06 Nov 1994 08:49:37: GMT", {}},
        {"Sun, 06 Nov 99999999 08:49:37 GMT", {}},
        {"", {}},
    };
    for (const auto& [text, seconds] : cases)
        EXPECT_EQ(parse_http_date(text), seconds) << text;
}

TEST(Stun, AnAnswerBelongsToItsRequest) {
    const auto transaction = random_bytes<12>();
    const auto judge = [&](const Bytes& datagram) { return check_stun_answer(datagram, transaction); };
    const auto answer = stun_answer(transaction);
    EXPECT_EQ(judge(answer), StunAnswer::Answered);
    for (std::size_t i = 0; i < answer.size(); ++i) {
        auto changed = answer;
        changed[i] ^= 1;
        EXPECT_EQ(judge(changed), i == 2 || i == 3 ? StunAnswer::Answered : StunAnswer::NotStun) << i;
    }
    EXPECT_EQ(judge(Bytes(answer.begin(), answer.end() - 1)), StunAnswer::NotStun);
    // Attributes are padded, and may claim to be longer than they are.
    EXPECT_EQ(judge(stun_answer(transaction, {0, 6, 0, 5, 1, 2, 3, 4, 5, 0, 0, 0, 0, 1, 0, 8})),
              StunAnswer::AnsweredWithAddress);
    EXPECT_EQ(judge(stun_answer(transaction, {0, 6, 0xFF, 0xFF, 0, 1, 0, 8})), StunAnswer::Answered);
}

} // namespace velmo::selftest
