#pragma once
#include "core/bytes.h"
#include "server/media/network_faults.h"

#include <boost/asio/steady_timer.hpp>

#include <expected>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace velmo::forwarding {

/// Receives packets from the port: one connection of a participant.
class PacketSink {
public:
    virtual ~PacketSink() = default;
    /// The password that belongs to one of its names.
    virtual std::string_view password_of(std::string_view name) const = 0;
    virtual void receive_handshake(std::span<std::uint8_t> packet, const Route& route) = 0;
    virtual void receive_media(std::span<std::uint8_t> packet, const Route& route, Time arrived) = 0;
    /// Packets get through on this path.
    virtual void path_works(const Route& route) = 0;

    std::shared_ptr<ThinLine> thin_line{}; ///< only set in tests
};

/// The single UDP port on which all participants reach the server. It recognises them by the names in their
/// descriptions; an address that hasn't proved such a name with its password can't send anything else.
class UdpPort {
public:
    /// Port 0 chooses a free one.
    static std::expected<std::unique_ptr<UdpPort>, std::string>
    open(const boost::asio::any_io_executor& executor, const boost::asio::ip::address& address,
         std::uint16_t port);
    ~UdpPort();

    std::uint16_t port() const { return m_port; }
    const boost::asio::any_io_executor& executor() const { return m_executor; }

    void add_name(const std::string& name, PacketSink& sink) { m_names.emplace(name, &sink); }
    void remove_name(const std::string& name) { m_names.erase(name); }
    void remove(const PacketSink& sink);

    /// For tests: from now on, packets can get lost or delayed.
    NetworkFaults& simulate_faults();
    /// From now on, everything on the paths that a connection has used so far is lost.
    void block_ways_of(const PacketSink& sink);
    /// Delivers delayed packets. Call this every few milliseconds.
    void tick(Time now);

    /// Queues a packet, which is sent together with the others from this iteration of the loop.
    void send(const Route& route, ByteView packet);

private:
    UdpPort(PacketSocket socket, std::uint16_t port);

    void wait();
    void look();
    void receive(std::span<std::uint8_t> packet, const Route& route, Time arrived);
    void queue(const Route& route, ByteView packet);
    bool is_faulty(Way way, const Route& route, ByteView packet);
    bool read_all();
    void answer_binding(ByteView packet, const Route& route);
    bool take_path(const udp::endpoint& from, PacketSink& sink);
    PacketSink* sink_at(const udp::endpoint& from) const;
    void flush();

    boost::asio::any_io_executor m_executor;
    PacketSocket m_socket;
    boost::asio::steady_timer m_pause;
    std::uint16_t m_port;
    std::unordered_map<std::string, PacketSink*> m_names;
    struct Path {
        PacketSink* sink;
        Time last_checked;
    };
    std::map<udp::endpoint, Path> m_paths;
    std::vector<Datagram> m_incoming;
    std::vector<Datagram> m_outgoing;
    std::size_t m_waiting = 0; ///< the number of packets in m_outgoing
    std::unique_ptr<NetworkFaults> m_faults;
    std::shared_ptr<bool> m_alive = std::make_shared<bool>(true);
};

} // namespace velmo::forwarding
