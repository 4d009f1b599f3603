#include "server/media/udp_port.h"

#include "core/try.h"
#include "server/media/plain_address.h"
#include "server/media/stun.h"

#include <boost/asio/post.hpp>

#include <algorithm>
#include <utility>

namespace velmo::forwarding {

namespace {

constexpr auto batch = PacketSocket::batch;
/// How many packets are read from the socket before the first of them is forwarded.
constexpr std::size_t most_at_once = 4096;
/// Sound and pictures that have waited longer than this would only delay those behind them.
constexpr auto too_old = 200ms;
/// Packets that arrive within this time are forwarded together, because waking up for each of them costs more
/// than the work itself.
constexpr auto gathered_for = 5ms;
/// A participant tries only a few at a time. Somebody who keeps sending from new addresses only loses their
/// own.
constexpr std::ptrdiff_t most_paths = 32;

bool is_binding(ByteView packet) { return packet[0] < 4; }
bool is_handshake(ByteView packet) { return packet[0] >= 20 && packet[0] < 64; }
bool is_media(ByteView packet) { return packet[0] >= 128 && packet[0] < 192; }

} // namespace

std::expected<std::unique_ptr<UdpPort>, std::string>
UdpPort::open(const boost::asio::any_io_executor& executor, const boost::asio::ip::address& address,
              std::uint16_t port) {
    auto socket = TRY(PacketSocket::open(executor, address, port));
    boost::system::error_code ignored;
    port = socket.socket().local_endpoint(ignored).port();
    std::unique_ptr<UdpPort> opened(new UdpPort(std::move(socket), port));
    opened->wait();
    return opened;
}

UdpPort::UdpPort(PacketSocket socket, std::uint16_t port)
    : m_executor(socket.socket().get_executor()), m_socket(std::move(socket)), m_pause(m_executor),
      m_port(port), m_incoming(batch), m_outgoing(batch) {}
UdpPort::~UdpPort() = default;

void UdpPort::remove(const PacketSink& sink) {
    std::erase_if(m_names, [&](const auto& entry) { return entry.second == &sink; });
    std::erase_if(m_paths, [&](const auto& entry) { return entry.second.sink == &sink; });
}

void UdpPort::wait() {
    m_socket.socket().async_wait(udp::socket::wait_read,
                                 [this, alive = std::weak_ptr(m_alive)](boost::system::error_code error) {
                                     if (!error && !alive.expired())
                                         look();
                                 });
}

void UdpPort::look() {
    if (!read_all())
        return wait();
    m_pause.expires_after(gathered_for);
    m_pause.async_wait([this, alive = std::weak_ptr(m_alive)](boost::system::error_code error) {
        if (!error && !alive.expired())
            look();
    });
}

/// Empties the socket first, and then handles connecting participants before sound and pictures: on a busy
/// machine, they would otherwise wait for seconds. Returns false if there was nothing to read.
bool UdpPort::read_all() {
    std::size_t count = 0;
    for (std::size_t more = batch; more == batch && count < most_at_once; count += more) {
        m_incoming.resize(std::max(m_incoming.size(), count + batch));
        more = m_socket.read(std::span(m_incoming).subspan(count));
    }
    const auto now = Clock::now();
    const auto take_all = [&](bool media) {
        for (auto& incoming : std::span(m_incoming).first(count))
            if (incoming.size > 0 && is_media(incoming.content()) == media &&
                (!media || now - incoming.arrived <= too_old) &&
                !is_faulty(Way::In, incoming.route, incoming.content()))
                receive(incoming.content(), incoming.route, incoming.arrived);
    };
    take_all(false);
    take_all(true);
    if (m_incoming.size() > batch) {
        m_incoming.resize(batch);
        m_incoming.shrink_to_fit();
    }
    flush();
    return count > 0;
}

void UdpPort::receive(std::span<std::uint8_t> packet, const Route& route, Time arrived) {
    if (is_binding(packet))
        return answer_binding(packet, route);
    auto* sink = sink_at(route.member);
    if (sink && is_handshake(packet))
        sink->receive_handshake(packet, route);
    else if (sink && is_media(packet))
        sink->receive_media(packet, route, arrived);
}

NetworkFaults& UdpPort::simulate_faults() {
    if (!m_faults)
        m_faults = std::make_unique<NetworkFaults>();
    return *m_faults;
}

bool UdpPort::is_faulty(Way way, const Route& route, ByteView packet) {
    if (!m_faults)
        return false;
    auto* sink = sink_at(route.member);
    return m_faults->intercept(way, sink ? sink->thin_line.get() : nullptr, route, packet, Clock::now());
}

void UdpPort::block_ways_of(const PacketSink& sink) {
    for (const auto& [member, path] : m_paths)
        if (path.sink == &sink)
            simulate_faults().block(member);
}

void UdpPort::tick(Time now) {
    while (auto late = m_faults ? m_faults->next(now) : std::nullopt)
        if (late->way == Way::In)
            receive(late->packet, late->route, now);
        else
            queue(late->route, late->packet);
}

void UdpPort::answer_binding(ByteView packet, const Route& route) {
    const auto request = BindingRequest::read(packet);
    if (!request)
        return;
    const auto name = m_names.find(std::string(request->asked_name()));
    if (name == m_names.end())
        return;
    const auto password = name->second->password_of(request->asked_name());
    if (!request->is_signed_with(password) || !take_path(route.member, *name->second))
        return;
    const auto& member = route.member;
    send(route, request->answer({without_mapping(member.address()), member.port()}, password));
    name->second->path_works(route);
}

/// Returns false if the address belongs to somebody else: a forged sender must not redirect their packets.
bool UdpPort::take_path(const udp::endpoint& from, PacketSink& sink) {
    const auto is_own = [&](const auto& entry) { return entry.second.sink == &sink; };
    if (!m_paths.contains(from) && std::ranges::count_if(m_paths, is_own) >= most_paths) {
        auto oldest = m_paths.end();
        for (auto path = m_paths.begin(); path != m_paths.end(); ++path)
            if (is_own(*path) &&
                (oldest == m_paths.end() || path->second.last_checked < oldest->second.last_checked))
                oldest = path;
        m_paths.erase(oldest);
    }
    auto& path = m_paths.try_emplace(from, Path{&sink, {}}).first->second;
    if (path.sink != &sink)
        return false;
    path.last_checked = Clock::now();
    return true;
}

PacketSink* UdpPort::sink_at(const udp::endpoint& from) const {
    const auto path = m_paths.find(from);
    return path == m_paths.end() ? nullptr : path->second.sink;
}

void UdpPort::send(const Route& route, ByteView packet) {
    if (packet.size() <= m_outgoing[0].bytes.size() && !is_faulty(Way::Out, route, packet))
        queue(route, packet);
}

void UdpPort::queue(const Route& route, ByteView packet) {
    if (m_waiting == m_outgoing.size())
        flush();
    if (m_waiting == 0)
        boost::asio::post(m_executor, [this, alive = std::weak_ptr(m_alive)] {
            if (!alive.expired())
                flush();
        });
    auto& outgoing = m_outgoing[m_waiting++];
    std::ranges::copy(packet, outgoing.bytes.begin());
    outgoing.size = packet.size();
    outgoing.route = route;
}

void UdpPort::flush() { m_socket.write(std::span(m_outgoing).first(std::exchange(m_waiting, 0))); }

} // namespace velmo::forwarding
