#include "server/media/forwarder.h"

#include "core/try.h"
#include "server/media/door.h"
#include "server/media/srtp.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>

#include <rtc_base/logging.h>
#include <thread>

namespace velmo {

using namespace forwarding;

namespace {

constexpr auto tick_every = 20ms;

} // namespace

struct Forwarder::Running {
    boost::asio::io_context loop{1};
    std::unique_ptr<UdpPort> port;
    std::unique_ptr<House> house;
    std::unique_ptr<Door> door;
    boost::asio::steady_timer timer{loop};
    std::thread thread;

    ~Running() {
        if (!thread.joinable())
            return;
        boost::asio::post(loop, [this] { loop.stop(); });
        thread.join();
    }

    void run() {
        tick();
        thread = std::thread([this] { loop.run(); });
    }

    void tick() {
        timer.expires_after(tick_every);
        timer.async_wait([this](boost::system::error_code error) {
            if (error)
                return;
            house->tick(Clock::now());
            tick();
        });
    }
};

std::expected<std::unique_ptr<Forwarder>, std::string> Forwarder::start(const Options& options) {
    Srtp::start_library();
    rtc::LogMessage::LogToDebug(rtc::LS_NONE); // else WebRTC's library writes to standard error
    auto running = std::make_unique<Running>();
    const auto executor = running->loop.get_executor();
    boost::system::error_code error;
    const auto address = boost::asio::ip::make_address(options.address, error);
    if (error)
        return std::unexpected(options.address + " isn't an address");
    running->port = TRY(UdpPort::open(executor, address, options.media));
    running->house = std::make_unique<House>(*running->port);
    running->door = TRY(Door::open(executor, address, options.door, *running->house));
    running->run();
    return std::unique_ptr<Forwarder>(new Forwarder(std::move(running)));
}

Forwarder::Forwarder(std::unique_ptr<Running> running) : m_running(std::move(running)) {}
Forwarder::~Forwarder() = default;

std::uint16_t Forwarder::door() const { return m_running->door->port(); }
std::uint16_t Forwarder::media() const { return m_running->port->port(); }

std::string Forwarder::admit(std::string_view room, std::string_view identity, std::string_view name) {
    // It is let in before it can knock: its token goes out after this.
    boost::asio::post(m_running->loop, [house = m_running->house.get(), room = std::string(room),
                                        identity = std::string(identity)] { house->admit(room, identity); });
    return m_running->house->token(room, identity, name);
}

void Forwarder::remove(std::string_view room, std::string_view identity) {
    boost::asio::post(m_running->loop,
                      [house = m_running->house.get(), room = std::string(room),
                       identity = std::string(identity)] { house->send_away(room, identity); });
}

void Forwarder::close(std::string_view room) {
    boost::asio::post(m_running->loop,
                      [house = m_running->house.get(), room = std::string(room)] { house->close(room); });
}

} // namespace velmo
