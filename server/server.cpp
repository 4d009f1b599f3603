#include "server/server.h"

#include "platform/file_io.h"
#include "server/control.h"
#include "server/housekeeping.h"
#include "server/listener.h"
#include "server/media/forwarder.h"

#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>

#include <thread>

namespace velmo {

using namespace server;

/// The parts of a server, in the order in which they depend on each other. A single thread runs the whole
/// protocol.
struct Server::Running {
    boost::asio::io_context loop{1};
    std::unique_ptr<DatabaseQueue> messages;
    std::unique_ptr<DatabaseQueue> blobs;
    std::unique_ptr<Forwarder> forwarder; ///< unless another server hosts the calls
    std::unique_ptr<Services> services;
    std::optional<Listener> listener;
    std::unique_ptr<ServerHooks> hooks;
    std::unique_ptr<ControlPort> control;
    std::thread thread;

    void run() {
        listener->start();
        boost::asio::co_spawn(loop, keep_house(*services), boost::asio::detached);
        thread = std::thread([this] {
            auto work = boost::asio::make_work_guard(loop);
            loop.run();
        });
    }

    ~Running() {
        if (!thread.joinable())
            return;
        hooks->thaw();
        control.reset(); // Its last command may have been another freeze.
        hooks->thaw();
        boost::asio::post(loop, [this] {
            listener->stop();
            services->visits.end_all([this] { loop.stop(); });
        });
        thread.join();
    }
};

std::expected<std::unique_ptr<Server>, std::string> Server::start(ServerOptions options) {
    if (auto made = files::create_private_folder(options.data / "blobs"); !made)
        return std::unexpected(made.error().text());
    auto running = std::make_unique<Running>();
    auto executor = running->loop.get_executor();
    auto messages = DatabaseQueue::open(options.data / "messages.db", MessageStore::schema, executor);
    auto blobs = DatabaseQueue::open(options.data / "blobs.db", Blobs::schema, executor);
    if (!messages || !blobs)
        return std::unexpected((messages ? blobs : messages).error().message);
    running->messages = std::move(*messages);
    running->blobs = std::move(*blobs);
    if (!options.media)
        running->forwarder =
            TRY(Forwarder::start({.address = options.address,
                                  .signal_port = options.call_signal_port,
                                  .media = options.call_media,
                                  .most_people = static_cast<std::size_t>(options.limits.call_people)}));
    running->services = std::make_unique<Services>(executor, options, *running->messages, *running->blobs,
                                                   options.media ? CallMedia(*options.media, executor)
                                                                 : CallMedia(*running->forwarder));
    running->listener.emplace(TRY(Listener::open(*running->services, options.address, options.port)));
    running->hooks = std::make_unique<ServerHooks>(*running->services, running->forwarder.get());
    if (options.control_port)
        running->control = TRY(ControlPort::open(*running->hooks, *options.control_port));
    running->run();
    return std::unique_ptr<Server>(new Server(std::move(running)));
}

Server::Server(std::unique_ptr<Running> running) : m_running(std::move(running)) {}
Server::~Server() = default;

std::uint16_t Server::port() const { return m_running->listener->port(); }
std::uint16_t Server::call_signal_port() const {
    return m_running->forwarder ? m_running->forwarder->signal_port() : 0;
}
std::uint16_t Server::call_media() const { return m_running->forwarder ? m_running->forwarder->media() : 0; }
std::uint16_t Server::control_port() const { return m_running->control ? m_running->control->port() : 0; }
ServerHooks& Server::hooks() { return *m_running->hooks; }
std::string Server::url() const { return "ws://127.0.0.1:" + std::to_string(port()) + "/ws"; }

} // namespace velmo
