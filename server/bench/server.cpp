// 200 accounts write to each other through a real server with all of its storage. Prints how many messages
// arrived per second and how long they took. Fails if one was lost, duplicated or out of order.
#include "server/server.h"

#include "core/base64url.h"
#include "core/json.h"
#include "core/statements.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket/stream.hpp>
#include <fmt/format.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <random>

namespace {

using namespace velmo;
using namespace std::chrono_literals;
namespace asio = boost::asio;
namespace websocket = boost::beast::websocket;
using Clock = std::chrono::steady_clock;

// Makes operations return their error instead of throwing it, so a closed connection or a
// cancelled timer is handled by the loop that waits.
constexpr auto result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t account_count = 200;
constexpr std::size_t body_size = 600; ///< a sealed line of text

/// The content of a message after its first byte.
struct Content {
    // The sender's index in Run::accounts, with which take() finds the right counter in
    // m_got_from.
    std::uint32_t sender;
    std::uint32_t number; ///< counts the messages from this sender to this recipient
    // Ticks of the steady clock, which can be compared on arrival because sender and recipient run
    // in the same process.
    std::int64_t sent_at;
};

class Account;

struct Run {
    std::chrono::milliseconds
        pause; ///< between two messages of an account; 0: the next one is sent upon confirmation
    std::vector<std::unique_ptr<Account>> accounts{};
    std::vector<double> delays{}; ///< from sending to arrival, in milliseconds
    std::size_t sent = 0;
    // Counts refusals as well as messages whose number wasn't the expected one.
    std::size_t faults = 0;
    bool writing = true;
};

// One client. connect() signs in and does the first reads itself, then leaves all reading to
// receive(), so that two reads never share m_buffer. Everything runs on the one loop that
// measure() drives, which is why the counters need no locks.
class Account {
public:
    Account(asio::io_context& loop, Run& run, std::uint32_t index)
        : m_run(run), m_index(index), m_stream(loop), m_bell(loop), m_sent_to(account_count),
          m_got_from(account_count) {}

    const AccountId& id() const { return m_identity.account(); }

    asio::awaitable<void> connect(std::uint16_t port) {
        co_await m_stream.next_layer().async_connect({asio::ip::address_v4::loopback(), port},
                                                     asio::use_awaitable);
        // Otherwise small frames might be held back to be sent together, which would distort the
        // measured delays.
        m_stream.next_layer().set_option(asio::ip::tcp::no_delay(true));
        co_await m_stream.async_handshake("127.0.0.1", "/ws", asio::use_awaitable);
        auto hello = co_await read();
        auto proof = auth_proof(m_identity, *hello->text("nonce"));
        send({{"t", "auth"}, {"pub", proof.pub}, {"sig", proof.sig}});
        // Waits for the server's answer, because a session drops frames such as "watch" until it
        // is ready.
        co_await read();
        json::Array everybody;
        for (const auto& account : m_run.accounts)
            everybody.emplace_back(account->id());
        send({{"t", "watch"}, {"accounts", std::move(everybody)}});
        auto loop = co_await asio::this_coro::executor;
        asio::co_spawn(loop, receive(), asio::detached);
    }

    asio::awaitable<void> write_messages() {
        asio::steady_timer timer(m_stream.get_executor());
        std::mt19937 random(m_index); // NOLINT: the same people in every run
        // Spreads the accounts over the first pause so that they don't write in step: with 100 ms
        // and a random 250, the schedule begins 25 ms in.
        auto next = Clock::now() + m_run.pause * (random() % 1000) / 1000;
        while (m_run.writing) {
            if (m_run.pause > 0ms) {
                // Each time is derived from the previous planned one and not from now, so delays
                // don't add up and a slow server gets no relief.
                timer.expires_at(next += m_run.pause);
                co_await timer.async_wait(result);
            }
            auto to = random() % account_count;
            send_message(*m_run.accounts[to], ++m_sent_to[to]);
            ++m_run.sent;
            if (m_run.pause == 0ms) {
                // receive() cancels this timer when an "ok" arrives, which ends the wait. It can't
                // ring too early, since the loop handles no answer before this coroutine waits. An
                // "error" doesn't ring, so the account then pauses for the full 10 seconds.
                m_bell.expires_after(10s);
                co_await m_bell.async_wait(result);
            }
        }
    }

private:
    // A broken connection and invalid JSON both give nothing, and either one ends receive().
    asio::awaitable<std::optional<json::Object>> read() {
        m_buffer.clear();
        auto [error, size] = co_await m_stream.async_read(m_buffer, result);
        if (error)
            co_return std::nullopt;
        auto frame = json::parse_object({static_cast<const char*>(m_buffer.cdata().data()), size});
        co_return frame ? std::optional(std::move(*frame)) : std::nullopt;
    }

    asio::awaitable<void> receive() {
        while (auto frame = co_await read()) {
            if (frame->text("t") == "msg")
                take(*frame);
            else if (frame->text("t") == "ok")
                m_bell.cancel();
            else if (frame->text("t") == "error")
                ++m_run.faults;
        }
    }

    void take(const json::Object& message) {
        auto body = b64url_decode(*message.text("body"));
        Content content{};
        std::memcpy(&content, body->data() + 1, sizeof(content));
        // The counter always advances by one and isn't adjusted to what arrived. If 1, 3, 4
        // arrive, both 3 and 4 are faults, so one gap weighs on all that follows from this sender.
        if (content.number != ++m_got_from[content.sender])
            ++m_run.faults;
        // The division yields milliseconds if the clock ticks in nanoseconds: 2,500,000 ticks
        // become 2.5.
        m_run.delays.push_back(
            static_cast<double>(Clock::now().time_since_epoch().count() - content.sent_at) / 1e6);
        m_mids.emplace_back(*message.text("mid"));
        if (m_mids.size() >= 10)
            send({{"t", "ack"}, {"mids", std::exchange(m_mids, {})}});
    }

    void send_message(const Account& to, std::uint32_t number) {
        Bytes body(body_size);
        // Nothing is encrypted here. The server only looks for a first byte of 1 and a minimum
        // size, so the content starts at the second byte and zeros fill the rest.
        body[0] = 1;
        Content content{m_index, number, Clock::now().time_since_epoch().count()};
        std::memcpy(body.data() + 1, &content, sizeof(content));
        send({{"t", "send"},
              {"to", to.id()},
              {"kind", "msg"},
              {"body", b64url(body)},
              {"notify", true},
              {"rid", "r"}});
    }

    void send(const json::Object& frame) {
        // A stream allows one write at a time. A queue that held nothing before has no writer, so
        // only then is one started; otherwise the running one takes the new frame too.
        m_outgoing.push_back(json::write(frame));
        if (m_outgoing.size() == 1)
            asio::co_spawn(m_stream.get_executor(), write_queue(), asio::detached);
    }

    asio::awaitable<void> write_queue() {
        while (!m_outgoing.empty()) {
            co_await m_stream.async_write(asio::buffer(m_outgoing.front()), result);
            // Removed only after the write, which still reads from this string. Removing it
            // earlier would also let send() start a second writer.
            m_outgoing.pop_front();
        }
    }

    Run& m_run;
    std::uint32_t m_index;
    Identity m_identity = Identity::from_keys(Secret<32>::random(), Secret<32>::random());
    websocket::stream<asio::ip::tcp::socket> m_stream;
    boost::beast::flat_buffer m_buffer;
    std::deque<std::string> m_outgoing;
    asio::steady_timer m_bell; ///< signals that a message was confirmed
    json::Array m_mids;
    std::vector<std::uint32_t> m_sent_to;
    std::vector<std::uint32_t> m_got_from;
};

/// Returns true if every message arrived exactly once and in order.
bool measure(std::string_view name, std::chrono::milliseconds pause, std::chrono::seconds duration) {
    std::string folder = "/tmp/velmo-bench-XXXXXX";
    if (!::mkdtemp(folder.data()))
        return false;
    ServerOptions options{.data = folder};
    // Raised so that the server's limit on frames doesn't slow down the accounts that write as
    // fast as they can.
    options.limits.frames_per_second = 1'000'000;
    auto server = Server::start(options);
    if (!server)
        return false;

    asio::io_context loop;
    Run run{.pause = pause};
    for (std::uint32_t i = 0; i < account_count; ++i)
        run.accounts.push_back(std::make_unique<Account>(loop, run, i));
    // All accounts must exist before the first one connects, because each puts the ids of all of
    // them on its watch list.
    for (auto& account : run.accounts)
        asio::co_spawn(loop, account->connect((*server)->port()), asio::detached);
    loop.run_for(2s);
    for (auto& account : run.accounts)
        asio::co_spawn(loop, account->write_messages(), asio::detached);
    loop.run_for(duration);
    // Taken before the wait for stragglers, so that the rate covers only the measured time.
    auto received = run.delays.size();
    run.writing = false;
    // Gives messages under way up to 50 × 100 ms, so 5 seconds, before they count as lost.
    for (int i = 0; i < 50 && run.delays.size() < run.sent; ++i)
        loop.run_for(100ms);

    std::ranges::sort(run.delays);
    auto at = [&](double part) {
        // With 1001 sorted delays, 0.5 picks index 500 and 0.99 picks index 990. Fractions are cut
        // off.
        return run.delays.empty()
                   ? 0
                   : run.delays[static_cast<std::size_t>(part * static_cast<double>(run.delays.size() - 1))];
    };
    auto missing = run.sent - run.delays.size();
    fmt::print("{}: {} messages a second, delivered after {:.1f} ms (median), {:.1f} ms (99th percentile)\n",
               name, received / static_cast<std::size_t>(duration.count()), at(0.5), at(0.99));
    if (missing || run.faults)
        fmt::print("  {} lost, {} doubled, out of order or refused\n", missing, run.faults);
    // The server has to let go of its storage before the folder is deleted.
    server->reset();
    std::filesystem::remove_all(folder);
    return !missing && !run.faults;
}

} // namespace

int main() {
    bool steady = measure("200 accounts, 10 messages a second each", 100ms, 5s);
    // Kept in a variable of its own so that the second measurement runs even if the first has
    // failed.
    bool fast = measure("200 accounts, as fast as they are confirmed", 0ms, 5s);
    return steady && fast ? 0 : 1;
}
