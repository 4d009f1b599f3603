#include "server/media/forwarder.h"

#include "core/try.h"
#include "server/media/quiet_library.h"
#include "server/media/signal_server.h"

#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/asio/use_future.hpp>

#include <future>
#include <thread>

namespace velmo {

using namespace forwarding;

namespace {

constexpr auto tick_every = 10ms;
constexpr auto idle_tick_every = 100ms;
/// Time for the last messages to everybody.
constexpr auto farewell = 100ms;

} // namespace

struct Forwarder::Running {
    boost::asio::io_context loop{1};
    std::unique_ptr<UdpPort> port;
    std::unique_ptr<RoomRegistry> registry;
    std::unique_ptr<SignalServer> signals;
    boost::asio::steady_timer timer{loop};
    std::thread thread;

    ~Running() {
        if (!thread.joinable())
            return;
        boost::asio::post(loop, [this] { end(); });
        thread.join();
    }

    void run() {
        tick();
        thread = std::thread([this] { loop.run(); });
    }

    void tick() {
        timer.expires_after(registry->is_empty() ? idle_tick_every : tick_every);
        timer.async_wait([this](boost::system::error_code error) {
            if (error)
                return;
            const auto now = Clock::now();
            port->tick(now);
            registry->tick(now);
            tick();
        });
    }

    void end() {
        if (registry->is_empty())
            return loop.stop();
        registry->close_all(media::Leave::Reason::ServerShutdown);
        timer.expires_after(farewell);
        timer.async_wait([this](boost::system::error_code) { loop.stop(); });
    }

    /// Queues a job on the server's thread.
    template <class Job> void post(Job job) {
        boost::asio::post(loop, [this, job = std::move(job)] { job(*registry); });
    }
    template <class Job> auto run_and_wait(Job job) {
        return boost::asio::post(loop, boost::asio::use_future(std::move(job))).get();
    }
};

std::expected<std::unique_ptr<Forwarder>, std::string> Forwarder::start(const Options& options) {
    quiet_library();
    auto running = std::make_unique<Running>();
    const auto executor = running->loop.get_executor();
    boost::system::error_code error;
    const auto address = boost::asio::ip::make_address(options.address, error);
    if (error)
        return std::unexpected(options.address + " isn't an address");
    running->port = TRY(UdpPort::open(executor, address, options.media));
    running->registry =
        std::make_unique<RoomRegistry>(*running->port, options.token_lifetime, options.most_people);
    running->signals = TRY(SignalServer::open(executor, address, options.signal_port, *running->registry));
    running->run();
    return std::unique_ptr<Forwarder>(new Forwarder(std::move(running)));
}

Forwarder::Forwarder(std::unique_ptr<Running> running) : m_running(std::move(running)) {}
Forwarder::~Forwarder() = default;

std::uint16_t Forwarder::signal_port() const { return m_running->signals->port(); }
std::uint16_t Forwarder::media() const { return m_running->port->port(); }

std::string Forwarder::admit(std::string_view room, std::string_view identity, std::string_view name) {
    // The token is registered before anybody can use it.
    m_running->post([room = std::string(room), identity = std::string(identity)](RoomRegistry& registry) {
        registry.admit(room, identity);
    });
    return m_running->registry->mint().make(room, identity, name);
}

void Forwarder::step_out(std::string_view room, std::string_view identity) {
    m_running->post([room = std::string(room), identity = std::string(identity)](RoomRegistry& registry) {
        registry.step_out(room, identity);
    });
}

void Forwarder::remove(std::string_view room, std::string_view identity) {
    m_running->post([room = std::string(room), identity = std::string(identity)](RoomRegistry& registry) {
        registry.send_away(room, identity);
    });
}

void Forwarder::close(std::string_view room) {
    m_running->post([room = std::string(room)](RoomRegistry& registry) {
        registry.close(room, media::Leave::Reason::RoomDeleted);
    });
}

void Forwarder::lose_packets(int percent) {
    m_running->run_and_wait([&] { m_running->port->simulate_faults().lose(percent); });
}

bool Forwarder::narrow_line(std::string_view identity, std::int64_t bits_per_second) {
    return m_running->run_and_wait([&] {
        auto* member = m_running->registry->find(identity);
        if (!member)
            return false;
        m_running->port->simulate_faults();
        member->set_thin_line(bits_per_second > 0 ? std::make_shared<ThinLine>(bits_per_second) : nullptr);
        return true;
    });
}

bool Forwarder::break_signal(std::string_view identity) {
    return m_running->run_and_wait([&] {
        auto* member = m_running->registry->find(identity);
        if (member)
            member->signal().cut();
        return member != nullptr;
    });
}

bool Forwarder::block_ways(std::string_view identity) {
    return m_running->run_and_wait([&] {
        auto* member = m_running->registry->find(identity);
        if (member)
            member->block_ways();
        return member != nullptr;
    });
}

void Forwarder::outdate_tokens() {
    m_running->run_and_wait([&] { m_running->registry->outdate_tokens(); });
}

} // namespace velmo
