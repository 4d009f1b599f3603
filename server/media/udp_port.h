#pragma once
#include "core/bytes.h"
#include "server/media/network_faults.h"
#include "server/media/time.h"

#include <boost/asio/awaitable.hpp>
#include <boost/asio/ip/udp.hpp>
#include <boost/asio/steady_timer.hpp>

#include <expected>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace velmo::forwarding {

using boost::asio::ip::udp;

/// Whoever gets packets from the port: one connection of a member.
class PacketSink {
public:
    virtual ~PacketSink() = default;
    /// The secret word that belongs to one of its names.
    virtual std::string_view password_of(std::string_view name) const = 0;
    virtual void receive_handshake(std::span<std::uint8_t> packet, const udp::endpoint& from) = 0;
    virtual void receive_media(std::span<std::uint8_t> packet, const udp::endpoint& from, Time arrived) = 0;
    /// Packets get through to this address.
    virtual void path_works(const udp::endpoint& to) = 0;

    std::shared_ptr<ThinLine> thin_line{}; ///< only in tests
};

/// The one UDP port at which all members reach the server. It knows them by the names in their descriptions;
/// from an address that hasn't shown such a name and its password, nothing else is taken.
class UdpPort {
public:
    /// Port 0 picks a free one.
    static std::expected<std::unique_ptr<UdpPort>, std::string>
    open(const boost::asio::any_io_executor& executor, const boost::asio::ip::address& address,
         std::uint16_t port);
    ~UdpPort();

    std::uint16_t port() const { return m_port; }
    const boost::asio::any_io_executor& executor() const { return m_executor; }

    void add_name(const std::string& name, PacketSink& sink) { m_names.emplace(name, &sink); }
    void remove_name(const std::string& name) { m_names.erase(name); }
    void remove(const PacketSink& sink);

    /// For tests. From then on, packets may be lost or late.
    NetworkFaults& faults();
    /// Lets late packets through. To be called every few milliseconds.
    void tick(Time now);

    /// Queues a packet; it leaves with the others of this turn of the loop.
    void send(const udp::endpoint& to, ByteView packet);

private:
    struct Incoming;
    struct Outgoing;
    UdpPort(udp::socket socket, std::uint16_t port);

    void wait();
    void look();
    void take(std::span<std::uint8_t> packet, const udp::endpoint& from, Time arrived);
    void queue(const udp::endpoint& to, ByteView packet);
    bool is_faulty(Way way, const udp::endpoint& other, ByteView packet);
    bool read_all();
    std::size_t read_some(std::size_t used);
    void answer_binding(ByteView packet, const udp::endpoint& from);
    bool take_path(const udp::endpoint& from, PacketSink& sink);
    PacketSink* sink_at(const udp::endpoint& from) const;
    void flush();

    boost::asio::any_io_executor m_executor;
    udp::socket m_socket;
    boost::asio::steady_timer m_pause;
    std::uint16_t m_port;
    std::unordered_map<std::string, PacketSink*> m_names;
    struct Path {
        PacketSink* sink;
        Time last_checked;
    };
    std::map<udp::endpoint, Path> m_paths;
    std::vector<Incoming> m_incoming;
    std::vector<Outgoing> m_outgoing;
    std::size_t m_waiting = 0; ///< packets in m_outgoing
    std::unique_ptr<NetworkFaults> m_faults;
    std::shared_ptr<bool> m_alive = std::make_shared<bool>(true);
};

} // namespace velmo::forwarding
