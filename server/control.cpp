#include "server/control.h"

#include "core/json.h"
#include "core/try.h"
#include "server/media/tcp_port.h"
#include "server/server_limits.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <boost/asio/write.hpp>

#include <charconv>
#include <thread>
#include <unordered_map>

namespace velmo::server {

namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using Ending = ServerHooks::Ending;

constexpr auto result = asio::as_tuple(asio::use_awaitable);
constexpr std::size_t longest_line = 1000;

/// Reads the words of a command one by one.
class Words {
public:
    explicit Words(std::string_view line) : m_rest(line) {}

    std::string_view next() {
        m_rest.remove_prefix(std::min(m_rest.find_first_not_of(" \r\n"), m_rest.size()));
        auto word = m_rest.substr(0, m_rest.find_first_of(" \r\n"));
        m_rest.remove_prefix(word.size());
        return word;
    }
    /// Returns 0 if the next word isn't a number.
    std::int64_t number() {
        auto word = next();
        std::int64_t number = 0;
        std::from_chars(word.data(), word.data() + word.size(), number);
        return number;
    }

private:
    std::string_view m_rest;
};

std::string ok_if(bool happened, std::string_view otherwise) {
    return happened ? "ok" : "error " + std::string(otherwise);
}

Ending ending_named(std::string_view name) {
    return name == "cut" ? Ending::Cut : name == "abandon" ? Ending::Abandon : Ending::Close;
}

std::string list(const std::vector<ServerHooks::Stored>& messages) {
    json::Array array;
    for (const auto& message : messages)
        array.emplace_back(json::Object{
            {"mid", message.mid}, {"from", message.from}, {"to", message.to}, {"ts", message.ts}});
    return "ok " + json::write(json::Value(std::move(array)));
}

std::string run(ServerHooks& hooks, std::string_view line) {
    using Command = std::string (*)(ServerHooks&, Words&);
    static const std::unordered_map<std::string_view, Command> commands = {
        {"refuse",
         [](ServerHooks& server, Words& words) {
             auto type = words.next();
             auto count = words.number();
             server.refuse(type, count, words.next());
             return std::string("ok");
         }},
        {"delay",
         [](ServerHooks& server, Words& words) {
             server.delay_frames(std::chrono::milliseconds(words.number()));
             return std::string("ok");
         }},
        {"acks",
         [](ServerHooks& server, Words& words) {
             server.ignore_acks(words.next() == "ignore");
             return std::string("ok");
         }},
        {"drop",
         [](ServerHooks& server, Words& words) {
             auto account = words.next();
             return ok_if(server.drop(account, ending_named(words.next())), "no such session");
         }},
        {"redeliver",
         [](ServerHooks& server, Words& words) {
             return ok_if(server.deliver_again(words.next()), "no such session");
         }},
        {"call-loss",
         [](ServerHooks& server, Words& words) {
             server.lose_call_packets(static_cast<int>(words.number()));
             return std::string("ok");
         }},
        {"call-line",
         [](ServerHooks& server, Words& words) {
             auto participant = words.next();
             return ok_if(server.narrow_call_line(participant, words.number()), "no such participant");
         }},
        {"call-break",
         [](ServerHooks& server, Words& words) {
             return ok_if(server.break_call_signal(words.next()), "no such participant");
         }},
        {"call-move",
         [](ServerHooks& server, Words& words) {
             return ok_if(server.block_call_ways(words.next()), "no such participant");
         }},
        {"call-outdate",
         [](ServerHooks& server, Words&) {
             server.outdate_call_tokens();
             return std::string("ok");
         }},
        {"freeze",
         [](ServerHooks& server, Words&) {
             server.freeze();
             return std::string("ok");
         }},
        {"limit",
         [](ServerHooks& server, Words& words) {
             auto name = words.next();
             return ok_if(server.set_limit(name, words.number()), "no such limit");
         }},
        {"tier",
         [](ServerHooks& server, Words& words) {
             server.set_tier(words.next());
             return std::string("ok");
         }},
        {"stored", [](ServerHooks& server, Words&) { return list(server.stored()); }},
    };
    Words words(line);
    auto name = words.next();
    if (name == "thaw") {
        hooks.thaw();
        return "ok";
    }
    if (hooks.is_frozen())
        return "error frozen";
    auto command = commands.find(name);
    return command == commands.end() ? "error no such command" : command->second(hooks, words);
}

asio::awaitable<void> serve(ServerHooks& hooks, tcp::socket socket) {
    std::string input;
    for (;;) {
        auto [error, size] =
            co_await asio::async_read_until(socket, asio::dynamic_buffer(input, longest_line), '\n', result);
        if (error)
            co_return;
        auto answer = run(hooks, std::string_view(input).substr(0, size)) + "\n";
        input.erase(0, size);
        if (auto [failed, written] = co_await asio::async_write(socket, asio::buffer(answer), result); failed)
            co_return;
    }
}

asio::awaitable<void> accept(ServerHooks& hooks, tcp::acceptor& acceptor) {
    for (;;) {
        auto [error, socket] = co_await acceptor.async_accept(result);
        if (error)
            co_return;
        asio::co_spawn(acceptor.get_executor(), serve(hooks, std::move(socket)), asio::detached);
    }
}

} // namespace

/// Runs on its own thread, because commands wait for the server's loop.
struct ControlPort::Running {
    asio::io_context loop{1};
    tcp::acceptor acceptor{loop};
    std::thread thread;
};

std::expected<std::unique_ptr<ControlPort>, std::string> ControlPort::open(ServerHooks& hooks,
                                                                           std::uint16_t port) {
    auto running = std::make_unique<Running>();
    running->acceptor = TRY(
        forwarding::open_tcp_port(running->loop.get_executor(), {asio::ip::address_v4::loopback(), port}));
    asio::co_spawn(running->loop, accept(hooks, running->acceptor), asio::detached);
    running->thread = std::thread([loop = &running->loop] { loop->run(); });
    return std::unique_ptr<ControlPort>(new ControlPort(std::move(running)));
}

ControlPort::ControlPort(std::unique_ptr<Running> running) : m_running(std::move(running)) {}

ControlPort::~ControlPort() {
    m_running->loop.stop();
    m_running->thread.join();
}

std::uint16_t ControlPort::port() const {
    boost::system::error_code ignored;
    return m_running->acceptor.local_endpoint(ignored).port();
}

} // namespace velmo::server
