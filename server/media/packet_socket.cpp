/*
 * Moves UDP datagrams in batches with recvmmsg and sendmmsg, so that one system call can serve up
 * to 64 of them. When the socket listens on all addresses, open() asks the kernel to note which of
 * ours each datagram was sent to; read() stores that in the route, and write() passes it back as
 * the source address. The kernel's arrival stamps are converted to the steady clock on the way in.
 * Neither direction waits or reports an error: a failed read counts as no datagrams, and a failed
 * write as a lost one.
 */
#include "server/media/packet_socket.h"

#include "server/media/plain_address.h"

#include <algorithm>
#include <cstring>
#include <netinet/in.h>
#include <sys/socket.h>

namespace velmo::forwarding {

namespace {

namespace ip = boost::asio::ip;

constexpr int socket_buffer = 4 << 20;

/// Additional data that the kernel provides with a datagram or expects: when it arrived, and at which of our
/// addresses.
struct alignas(cmsghdr) Notes {
    // Holds the two notes that a datagram can bring, the time and one address. The IPv6 structure
    // is the larger one, so the space also suffices for IPv4.
    std::array<char, CMSG_SPACE(sizeof(timespec)) + CMSG_SPACE(sizeof(in6_pktinfo))> bytes;
};

template <class Note> Note read_note(const cmsghdr& header) {
    Note note{};
    std::memcpy(&note, CMSG_DATA(&header), sizeof(note));
    return note;
}

// An address that is too long for an endpoint yields a default one instead of overrunning it.
udp::endpoint endpoint_of(const sockaddr_storage& address, std::size_t size) {
    udp::endpoint endpoint;
    if (size <= endpoint.capacity()) {
        std::memcpy(endpoint.data(), &address, size);
        endpoint.resize(size);
    }
    return endpoint;
}

ip::address address_of(const in_addr& address) { return ip::address_v4(ntohl(address.s_addr)); }
ip::address address_of(const in6_addr& address, std::uint32_t card) {
    ip::address_v6::bytes_type bytes;
    std::memcpy(bytes.data(), &address, bytes.size());
    const ip::address_v6 plain(bytes);
    // Link-local addresses are ambiguous without the card. For others it stays 0, so that
    // write_sender() leaves the choice of the interface to the kernel.
    return ip::address_v6(bytes, plain.is_link_local() ? card : 0);
}

/// The same moment on both clocks. Packets arrive by the one that can be set.
struct Now {
    Time steady = Clock::now();
    std::chrono::nanoseconds wall = std::chrono::system_clock::now().time_since_epoch();
};

void read_notes(msghdr& header, const Now& now, Datagram& datagram) {
    for (auto* note = CMSG_FIRSTHDR(&header); note; note = CMSG_NXTHDR(&header, note)) {
        if (note->cmsg_level == SOL_SOCKET && note->cmsg_type == SCM_TIMESTAMPNS) {
            const auto stamp = read_note<timespec>(*note);
            const auto arrived = std::chrono::seconds(stamp.tv_sec) + std::chrono::nanoseconds(stamp.tv_nsec);
            // The age is measured on the wall clock and subtracted from the steady one: a stamp 3
            // ms before now.wall gives now.steady - 3 ms. If the wall clock was set back in
            // between, the age would be negative, and counts as 0.
            datagram.arrived = now.steady - std::max<std::chrono::nanoseconds>(now.wall - arrived, 0ns);
        } else if (note->cmsg_level == IPPROTO_IP && note->cmsg_type == IP_PKTINFO) {
            datagram.route.ours = address_of(read_note<in_pktinfo>(*note).ipi_addr);
        } else if (note->cmsg_level == IPPROTO_IPV6 && note->cmsg_type == IPV6_PKTINFO) {
            const auto info = read_note<in6_pktinfo>(*note);
            datagram.route.ours = address_of(info.ipi6_addr, info.ipi6_ifindex);
        }
    }
}

template <class Info> void write_note(msghdr& header, Notes& notes, int level, int type, const Info& info) {
    header.msg_control = notes.bytes.data();
    // CMSG_FIRSTHDR returns null unless the length already has room for a header, so this comes
    // first.
    header.msg_controllen = CMSG_SPACE(sizeof(info));
    auto* note = CMSG_FIRSTHDR(&header);
    note->cmsg_level = level;
    note->cmsg_type = type;
    note->cmsg_len = CMSG_LEN(sizeof(info));
    std::memcpy(CMSG_DATA(note), &info, sizeof(info));
}

void write_sender(msghdr& header, Notes& notes, const ip::address& ours) {
    if (ours.is_v4()) {
        in_pktinfo info{};
        // For outgoing packets the kernel takes the source from ipi_spec_dst, whereas read_notes()
        // gets our address from ipi_addr.
        info.ipi_spec_dst.s_addr = htonl(ours.to_v4().to_uint());
        return write_note(header, notes, IPPROTO_IP, IP_PKTINFO, info);
    }
    in6_pktinfo info{};
    const auto bytes = ours.to_v6().to_bytes();
    std::memcpy(&info.ipi6_addr, bytes.data(), bytes.size());
    info.ipi6_ifindex = static_cast<std::uint32_t>(ours.to_v6().scope_id());
    write_note(header, notes, IPPROTO_IPV6, IPV6_PKTINFO, info);
}

} // namespace

std::expected<PacketSocket, std::string> PacketSocket::open(const boost::asio::any_io_executor& executor,
                                                            const ip::address& address, std::uint16_t port) {
    boost::system::error_code error;
    const udp::endpoint endpoint(address, port);
    udp::socket socket(executor);
    socket.open(endpoint.protocol(), error);
    if (!error)
        socket.bind(endpoint, error);
    if (error)
        return std::unexpected(address.to_string() + ":" + std::to_string(port) +
                               " (UDP): " + error.message());
    // The socket also works with smaller buffers, so a refusal isn't an error.
    boost::system::error_code ignored;
    socket.set_option(boost::asio::socket_base::receive_buffer_size(socket_buffer), ignored);
    socket.set_option(boost::asio::socket_base::send_buffer_size(socket_buffer), ignored);
    const int on = 1;
    setsockopt(socket.native_handle(), SOL_SOCKET, SO_TIMESTAMPNS, &on, sizeof(on));
    // A socket bound to a single address answers from that one anyway, so it needs no notes; ours
    // then stays unspecified.
    const bool is_everywhere = address.is_unspecified();
    if (is_everywhere && address.is_v4())
        setsockopt(socket.native_handle(), IPPROTO_IP, IP_PKTINFO, &on, sizeof(on));
    else if (is_everywhere)
        setsockopt(socket.native_handle(), IPPROTO_IPV6, IPV6_RECVPKTINFO, &on, sizeof(on));
    return PacketSocket(std::move(socket), is_everywhere);
}

std::size_t PacketSocket::read(std::span<Datagram> into) {
    std::array<mmsghdr, batch> messages{};
    std::array<iovec, batch> buffers{};
    std::array<sockaddr_storage, batch> senders{};
    std::array<Notes, batch> notes{};
    const auto room = std::min(into.size(), batch);
    for (std::size_t i = 0; i < room; ++i) {
        buffers[i] = {into[i].bytes.data(), into[i].bytes.size()};
        messages[i].msg_hdr = {.msg_name = &senders[i],
                               .msg_namelen = sizeof(senders[i]),
                               .msg_iov = &buffers[i],
                               .msg_iovlen = 1,
                               .msg_control = notes[i].bytes.data(),
                               .msg_controllen = notes[i].bytes.size(),
                               .msg_flags = 0};
    }
    const int got = recvmmsg(m_socket.native_handle(), messages.data(), static_cast<unsigned>(room),
                             MSG_DONTWAIT, nullptr);
    // If nothing is waiting, recvmmsg returns -1, which becomes a count of 0.
    const auto count = static_cast<std::size_t>(std::max(got, 0));
    const Now now;
    for (std::size_t i = 0; i < count; ++i) {
        auto& header = messages[i].msg_hdr;
        into[i].size = messages[i].msg_len;
        // This also resets our address, in case the caller passes in datagrams that were used
        // before.
        into[i].route = {endpoint_of(senders[i], header.msg_namelen)};
        into[i].arrived = now.steady;
        read_notes(header, now, into[i]);
    }
    return count;
}

void PacketSocket::write(std::span<Datagram> datagrams) {
    std::array<mmsghdr, batch> messages{};
    std::array<iovec, batch> buffers{};
    std::array<Notes, batch> notes{};
    const auto count = std::min(datagrams.size(), batch);
    for (std::size_t i = 0; i < count; ++i) {
        auto& [bytes, size, route, arrived] = datagrams[i];
        buffers[i] = {bytes.data(), size};
        auto& header = messages[i].msg_hdr;
        // The messages point into the datagrams, which must therefore stay in place until the last
        // sendmmsg.
        header.msg_name = route.member.data();
        header.msg_namelen = static_cast<socklen_t>(route.member.size());
        header.msg_iov = &buffers[i];
        header.msg_iovlen = 1;
        if (m_is_everywhere)
            write_sender(header, notes[i], route.ours);
    }
    // Packets for the same participant are sent together, so that they wake up only once.
    std::ranges::sort(std::span(messages).first(count), {}, [](const mmsghdr& message) {
        const auto& header = message.msg_hdr;
        const std::string_view member(static_cast<const char*>(header.msg_name), header.msg_namelen);
        // The sort isn't stable, so the buffer's position breaks ties and keeps each participant's
        // packets in the order given.
        return std::pair(member, header.msg_iov);
    });
    for (std::size_t sent = 0; sent < count;) {
        // A failure returns -1 and skips one message. If 4 of 10 are taken and the next call
        // fails, sent goes from 4 to 5, and the remaining 5 are still tried.
        const int taken = sendmmsg(m_socket.native_handle(), &messages[sent],
                                   static_cast<unsigned>(count - sent), MSG_DONTWAIT);
        sent +=
            static_cast<std::size_t>(std::max(taken, 1)); // An unreachable address doesn't affect the others.
    }
}

} // namespace velmo::forwarding
