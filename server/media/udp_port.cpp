#include "server/media/udp_port.h"

#include "server/media/plain_address.h"
#include "server/media/stun.h"

#include <boost/asio/post.hpp>

#include <algorithm>
#include <array>
#include <cstring>
#include <sys/socket.h>

namespace velmo::forwarding {

namespace {

constexpr std::size_t largest_packet = 1500;
constexpr std::size_t batch = 64;
/// So many packets are taken from the socket before the first of them is passed on.
constexpr std::size_t most_at_once = 4096;
/// Sound and pictures that waited longer than this would only make those behind them late, too.
constexpr auto too_old = 200ms;
constexpr int socket_buffer = 4 << 20;
/// Packets that come within this time are passed on together: to wake up for each of them takes more than
/// they do themselves.
constexpr auto gathered_for = 5ms;
/// One member tries a few at a time. Whoever sends from ever new addresses only loses their own.
constexpr std::ptrdiff_t most_paths = 32;

bool is_binding(ByteView packet) { return packet[0] < 4; }
bool is_handshake(ByteView packet) { return packet[0] >= 20 && packet[0] < 64; }
bool is_media(ByteView packet) { return packet[0] >= 128 && packet[0] < 192; }

udp::endpoint endpoint_of(const sockaddr_storage& address, std::size_t size) {
    udp::endpoint endpoint;
    if (size <= endpoint.capacity()) {
        std::memcpy(endpoint.data(), &address, size);
        endpoint.resize(size);
    }
    return endpoint;
}

} // namespace

struct UdpPort::Incoming {
    std::array<std::uint8_t, largest_packet> bytes;
    std::size_t size;
    udp::endpoint from;
    std::chrono::nanoseconds age; ///< since the kernel got it

    std::span<std::uint8_t> packet() { return std::span(bytes).first(size); }
};

struct UdpPort::Outgoing {
    std::array<std::uint8_t, largest_packet> bytes;
    std::size_t size;
    udp::endpoint to;
};

std::expected<std::unique_ptr<UdpPort>, std::string>
UdpPort::open(const boost::asio::any_io_executor& executor, const boost::asio::ip::address& address,
              std::uint16_t port) {
    boost::system::error_code error;
    const udp::endpoint endpoint(address, port);
    udp::socket socket(executor);
    socket.open(endpoint.protocol(), error);
    if (!error)
        socket.bind(endpoint, error);
    if (error)
        return std::unexpected(address.to_string() + ":" + std::to_string(port) +
                               " (UDP): " + error.message());
    boost::system::error_code ignored;
    socket.set_option(boost::asio::socket_base::receive_buffer_size(socket_buffer), ignored);
    socket.set_option(boost::asio::socket_base::send_buffer_size(socket_buffer), ignored);
    const int on = 1;
    setsockopt(socket.native_handle(), SOL_SOCKET, SO_TIMESTAMPNS, &on, sizeof(on));
    port = socket.local_endpoint(ignored).port();
    std::unique_ptr<UdpPort> opened(new UdpPort(std::move(socket), port));
    opened->wait();
    return opened;
}

UdpPort::UdpPort(udp::socket socket, std::uint16_t port)
    : m_executor(socket.get_executor()), m_socket(std::move(socket)), m_pause(m_executor), m_port(port),
      m_incoming(batch), m_outgoing(batch) {}
UdpPort::~UdpPort() = default;

void UdpPort::remove(const PacketSink& sink) {
    std::erase_if(m_names, [&](const auto& entry) { return entry.second == &sink; });
    std::erase_if(m_paths, [&](const auto& entry) { return entry.second.sink == &sink; });
}

void UdpPort::wait() {
    m_socket.async_wait(udp::socket::wait_read,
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

/// Empties the socket first. Members who are connecting go before sound and pictures: on a busy machine they
/// would wait for seconds behind them. False when there was nothing.
bool UdpPort::read_all() {
    std::size_t count = 0;
    for (std::size_t more = batch; more == batch && count < most_at_once; count += more)
        more = read_some(count);
    const auto now = Clock::now();
    const auto take_all = [&](bool media) {
        for (auto& incoming : std::span(m_incoming).first(count))
            if (incoming.size > 0 && is_media(incoming.packet()) == media &&
                (!media || incoming.age <= too_old) && !is_faulty(Way::In, incoming.from, incoming.packet()))
                take(incoming.packet(), incoming.from, now - incoming.age);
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

void UdpPort::take(std::span<std::uint8_t> packet, const udp::endpoint& from, Time arrived) {
    if (is_binding(packet))
        return answer_binding(packet, from);
    auto* sink = sink_at(from);
    if (sink && is_handshake(packet))
        sink->receive_handshake(packet, from);
    else if (sink && is_media(packet))
        sink->receive_media(packet, from, arrived);
}

NetworkFaults& UdpPort::faults() {
    if (!m_faults)
        m_faults = std::make_unique<NetworkFaults>();
    return *m_faults;
}

bool UdpPort::is_faulty(Way way, const udp::endpoint& other, ByteView packet) {
    if (!m_faults)
        return false;
    auto* sink = sink_at(other);
    return m_faults->take(way, sink ? sink->thin_line.get() : nullptr, other, packet, Clock::now());
}

void UdpPort::tick(Time now) {
    while (auto late = m_faults ? m_faults->next(now) : std::nullopt)
        if (late->way == Way::In)
            take(late->packet, late->other, now);
        else
            queue(late->other, late->packet);
}

std::size_t UdpPort::read_some(std::size_t used) {
    if (m_incoming.size() < used + batch)
        m_incoming.resize(used + batch);
    std::array<mmsghdr, batch> messages{};
    std::array<iovec, batch> buffers{};
    std::array<sockaddr_storage, batch> senders{};
    struct alignas(cmsghdr) Extra {
        std::array<char, CMSG_SPACE(sizeof(timespec))> bytes;
    };
    std::array<Extra, batch> extras{};
    for (std::size_t i = 0; i < batch; ++i) {
        auto& bytes = m_incoming[used + i].bytes;
        buffers[i] = {bytes.data(), bytes.size()};
        messages[i].msg_hdr = {.msg_name = &senders[i],
                               .msg_namelen = sizeof(senders[i]),
                               .msg_iov = &buffers[i],
                               .msg_iovlen = 1,
                               .msg_control = extras[i].bytes.data(),
                               .msg_controllen = extras[i].bytes.size(),
                               .msg_flags = 0};
    }
    const int count = recvmmsg(m_socket.native_handle(), messages.data(), batch, MSG_DONTWAIT, nullptr);
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    for (int i = 0; i < count; ++i) {
        const auto& header = messages[static_cast<std::size_t>(i)].msg_hdr;
        auto& incoming = m_incoming[used + static_cast<std::size_t>(i)];
        incoming.size = messages[static_cast<std::size_t>(i)].msg_len;
        incoming.from = endpoint_of(senders[static_cast<std::size_t>(i)], header.msg_namelen);
        incoming.age = {};
        if (const auto* extra = CMSG_FIRSTHDR(&header); extra && extra->cmsg_type == SCM_TIMESTAMPNS) {
            timespec stamp{};
            std::memcpy(&stamp, CMSG_DATA(extra), sizeof(stamp));
            const auto arrived = std::chrono::seconds(stamp.tv_sec) + std::chrono::nanoseconds(stamp.tv_nsec);
            incoming.age = std::max<std::chrono::nanoseconds>(now - arrived, 0ns);
        }
    }
    return static_cast<std::size_t>(std::max(count, 0));
}

void UdpPort::answer_binding(ByteView packet, const udp::endpoint& from) {
    const auto request = BindingRequest::read(packet);
    if (!request)
        return;
    const auto name = m_names.find(std::string(request->asked_name()));
    if (name == m_names.end())
        return;
    const auto password = name->second->password_of(request->asked_name());
    if (!request->is_signed_with(password) || !take_path(from, *name->second))
        return;
    send(from, request->answer({without_mapping(from.address()), from.port()}, password));
    name->second->path_works(from);
}

/// False when the address is somebody else's: a forged sender must not lead their packets astray.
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

void UdpPort::send(const udp::endpoint& to, ByteView packet) {
    if (packet.size() <= largest_packet && !is_faulty(Way::Out, to, packet))
        queue(to, packet);
}

void UdpPort::queue(const udp::endpoint& to, ByteView packet) {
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
    outgoing.to = to;
}

/// What the network doesn't take is lost, as on the way.
void UdpPort::flush() {
    std::array<mmsghdr, batch> messages{};
    std::array<iovec, batch> buffers{};
    for (std::size_t i = 0; i < m_waiting; ++i) {
        auto& outgoing = m_outgoing[i];
        buffers[i] = {outgoing.bytes.data(), outgoing.size};
        messages[i].msg_hdr.msg_name = outgoing.to.data();
        messages[i].msg_hdr.msg_namelen = static_cast<socklen_t>(outgoing.to.size());
        messages[i].msg_hdr.msg_iov = &buffers[i];
        messages[i].msg_hdr.msg_iovlen = 1;
    }
    // Those for the same member one after the other: it wakes up once.
    std::ranges::sort(std::span(messages).first(m_waiting), {}, [](const mmsghdr& message) {
        const auto& header = message.msg_hdr;
        const std::string_view address(static_cast<const char*>(header.msg_name), header.msg_namelen);
        return std::pair(address, header.msg_iov);
    });
    for (std::size_t sent = 0; sent < m_waiting;) {
        const int count = sendmmsg(m_socket.native_handle(), &messages[sent],
                                   static_cast<unsigned>(m_waiting - sent), MSG_DONTWAIT);
        sent += static_cast<std::size_t>(
            std::max(count, 1)); // An address that can't be reached stops only itself.
    }
    m_waiting = 0;
}

} // namespace velmo::forwarding
