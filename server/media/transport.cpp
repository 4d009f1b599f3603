/*
 * Runs the server's end of one connection over a shared UDP port. The port delivers handshake
 * packets, media and path checks; the DTLS handshake yields the keys for SRTP and carries the data
 * channels. Everything sent goes to `m_route`, the path of the latest real packet. establish() is
 * the turning point: before it, media and data are dropped in both directions, and after it the
 * handlers get what arrives.
 */
#include "server/media/transport.h"

#include "server/media/random_text.h"

namespace velmo::forwarding {

namespace {

constexpr std::size_t names_kept = 2;
// For this long after a real packet, a path check alone can't move the route.
constexpr auto way_is_silent = 2s;
constexpr std::size_t largest_media_packet = 1400;
/// More than a camera and a screen need, and little enough for everybody else's lines. In bytes.
constexpr double most_per_second = 3'000'000;

} // namespace

// The callback drops what DTLS wants to send while no route is known. It uses `m_port` and
// `m_route`, which therefore have to be declared before `m_dtls`.
Transport::Transport(UdpPort& port, const Certificate& certificate, Handlers handlers)
    : m_port(port), m_handlers(std::move(handlers)), m_dtls(certificate,
                                                            [this](ByteView datagram) {
                                                                if (m_route)
                                                                    m_port.send(*m_route, datagram);
                                                            }),
      m_allowance(most_per_second) {
    rename();
}

Transport::~Transport() { m_port.remove(*this); }

void Transport::rename() {
    // Only the previous name survives: with A and B kept, the next call drops A, here and at the
    // port, before C is added.
    if (m_names.size() == names_kept) {
        m_port.remove_name(m_names.front().name);
        m_names.pop_front();
    }
    m_names.push_back({random_text<8>(), random_text<24>()});
    m_port.add_name(m_names.back().name, *this);
}

// The name must be one that is still kept. The result points into `m_names` and ends with that
// name.
std::string_view Transport::password_of(std::string_view name) const {
    return std::ranges::find(m_names, name, &Name::name)->password;
}

/// A participant tries several paths at once and claims to have chosen each. All stay open: we answer where
/// real packets come from.
void Transport::path_works(const Route& route) {
    m_last_heard = Clock::now();
    // After a change of network, this may be the first packet on the new path.
    if (!m_route || m_last_heard - m_last_packet > way_is_silent)
        m_route = route;
}

void Transport::receive_handshake(std::span<std::uint8_t> packet, const Route& route) {
    if (!m_allowance.spend(static_cast<double>(packet.size()), Clock::now()))
        return;
    // Before the connection stands, any handshake packet may set the route, as there is nothing
    // yet to verify it by. Later, only a message that DTLS has accepted does.
    if (!is_connected())
        m_route = route;
    m_dtls.receive(packet, [&](ByteView message) {
        m_route = route;
        m_last_heard = m_last_packet = Clock::now();
        if (m_channels)
            m_channels->receive(message);
    });
    establish();
}

void Transport::expect(std::string_view fingerprint) {
    m_expected_fingerprint = fingerprint;
    establish();
}

void Transport::establish() {
    // The fingerprint and the end of the handshake may come in either order, so both callers end
    // up here and whoever is last gets through. It happens once.
    if (is_connected() || m_expected_fingerprint.empty() || !m_dtls.is_established() ||
        m_dtls.peer_fingerprint() != m_expected_fingerprint)
        return;
    const auto keys = m_dtls.media_keys();
    m_incoming.emplace(keys.member);
    m_outgoing.emplace(keys.server);
    m_channels.emplace(m_port.executor(),
                       DataChannels::Handlers{.send = [this](ByteView packet) { m_dtls.send(packet); },
                                              .received = m_handlers.data});
    // Comes last, so that the handler can already send.
    m_handlers.connected();
}

void Transport::receive_media(std::span<std::uint8_t> packet, const Route& route, Time arrived) {
    // Paid for before decryption, so a flood costs little work. The handshake draws on the same
    // allowance.
    if (!m_incoming || !m_allowance.spend(static_cast<double>(packet.size()), arrived))
        return;
    const auto opened = m_incoming->open(packet);
    if (!opened)
        return;
    m_route = route;
    m_last_heard = m_last_packet = arrived;
    if (is_control(*opened))
        m_handlers.control(*opened);
    else
        m_handlers.media(*opened, arrived);
}

// Larger packets are dropped, since the buffer on the stack has a fixed size. A route exists
// whenever `m_outgoing` does: the handshake that led to it has set one.
void Transport::send_closed(ByteView packet) {
    if (!m_outgoing || packet.size() > largest_media_packet)
        return;
    ByteArray<largest_media_packet + Srtp::room> buffer;
    std::ranges::copy(packet, buffer.begin());
    if (const auto closed = m_outgoing->close(std::span(buffer).first(packet.size() + Srtp::room)))
        m_port.send(*m_route, *closed);
}

void Transport::open_channel(std::string_view label, bool reliable) {
    if (m_channels)
        m_channels->open(label, reliable);
}
void Transport::send_data(std::string_view label, std::string_view message) {
    if (m_channels)
        m_channels->send(label, message);
}

void Transport::tick() { m_dtls.repeat(); }

} // namespace velmo::forwarding
