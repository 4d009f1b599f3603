#include "server/server.h"

#include "server/control.h"
#include "server/listener.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>

#include <thread>

namespace velmo {

using namespace server;

/// The parts of a server, in the order in which they need each other. One thread runs all of the protocol.
struct Server::Running {
    boost::asio::io_context loop{1};
    std::unique_ptr<Ledger> ledger;
    std::unique_ptr<Services> services;
    std::optional<Listener> listener;
    std::unique_ptr<ServerHooks> hooks;
    std::unique_ptr<ControlPort> control;
    std::thread thread;

    void run() {
        listener->start();
        thread = std::thread([this] {
            auto work = boost::asio::make_work_guard(loop);
            loop.run();
        });
    }

    ~Running() {
        if (!thread.joinable())
            return;
        control.reset();
        hooks->thaw();
        boost::asio::post(loop, [this] {
            listener->stop();
            services->visits.end_all([this] { loop.stop(); });
        });
        thread.join();
    }
};

std::expected<std::unique_ptr<Server>, std::string> Server::start(ServerOptions options) {
    std::error_code error;
    std::filesystem::create_directories(options.data, error);
    if (error)
        return std::unexpected(options.data.string() + ": " + error.message());
    auto running = std::make_unique<Running>();
    auto ledger = Ledger::open(options.data / "server.db", running->loop.get_executor());
    if (!ledger)
        return std::unexpected(ledger.error().message);
    running->ledger = std::move(*ledger);
    running->services =
        std::make_unique<Services>(running->loop.get_executor(), *running->ledger, options.limits);
    running->listener.emplace(TRY(Listener::open(*running->services, options.address, options.port)));
    running->hooks = std::make_unique<ServerHooks>(*running->services);
    if (options.control_port)
        running->control = TRY(ControlPort::open(*running->hooks, *options.control_port));
    running->run();
    return std::unique_ptr<Server>(new Server(std::move(running)));
}

Server::Server(std::unique_ptr<Running> running) : m_running(std::move(running)) {}
Server::~Server() = default;

std::uint16_t Server::port() const { return m_running->listener->port(); }
std::uint16_t Server::control_port() const { return m_running->control ? m_running->control->port() : 0; }
ServerHooks& Server::hooks() { return *m_running->hooks; }
std::string Server::url() const { return "ws://127.0.0.1:" + std::to_string(port()) + "/ws"; }

} // namespace velmo
