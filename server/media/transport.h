#pragma once
#include "server/media/allowance.h"
#include "server/media/data_channels.h"
#include "server/media/dtls.h"
#include "server/media/srtp.h"
#include "server/media/udp_port.h"

#include <deque>
#include <functional>
#include <optional>

namespace velmo::forwarding {

/// One of a participant's two connections on the server's side: it never looks for a path itself, but answers
/// on the one that the participant uses.
class Transport final : public PacketSink {
public:
    struct Handlers {
        std::function<void()> connected;
        std::function<void(ByteView packet, Time arrived)> media;
        std::function<void(ByteView packet)> control;
        std::function<void(std::string_view label, std::string_view message)> data;
    };
    Transport(UdpPort& port, const Certificate& certificate, Handlers handlers);
    ~Transport() override;
    Transport(const Transport&) = delete;
    Transport& operator=(const Transport&) = delete;

    /// The ICE name and password by which the participant reaches it.
    struct Name {
        std::string name;
        std::string password;
    };
    const Name& name() const { return m_names.back(); }
    /// For a participant that is looking for a new path. The previous name stays valid until then.
    void rename();

    /// Sets the fingerprint of the participant's certificate from its description. The handshake may be
    /// complete before that; nothing is passed on until both match.
    void expect(std::string_view fingerprint);

    bool is_connected() const { return m_outgoing.has_value(); }
    /// When the last genuine packet arrived.
    Time last_heard() const { return m_last_heard; }

    void send_media(ByteView packet) { send_closed(packet); }
    void send_control(ByteView packet) { send_closed(packet); }
    void open_channel(std::string_view label, bool reliable);
    void send_data(std::string_view label, std::string_view message);

    /// Call this every few milliseconds.
    void tick();

private:
    std::string_view password_of(std::string_view name) const override;
    void receive_handshake(std::span<std::uint8_t> packet, const Route& route) override;
    void receive_media(std::span<std::uint8_t> packet, const Route& route, Time arrived) override;
    void path_works(const Route& route) override;
    void send_closed(ByteView packet);
    void establish();

    UdpPort& m_port;
    Handlers m_handlers;
    std::deque<Name> m_names;
    std::optional<Route> m_route;
    Dtls m_dtls;
    std::string m_expected_fingerprint;
    std::optional<Srtp> m_incoming;
    std::optional<Srtp> m_outgoing;
    std::optional<DataChannels> m_channels;
    Time m_last_heard = Clock::now();
    Time m_last_packet; ///< not counting path checks
    Allowance m_allowance;
};

} // namespace velmo::forwarding
