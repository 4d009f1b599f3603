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

/// One of a member's two connections, as a server sees it: it never asks for a way, but answers where the
/// member asks from.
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

    /// By which the member reaches it.
    struct Name {
        std::string name;
        std::string password;
    };
    const Name& name() const { return m_names.back(); }
    /// For a member that looks for its way anew. The name before stays good until then.
    void rename();

    /// The member's certificate, as its description says. The handshake may be over before that comes;
    /// nothing is passed on until both fit.
    void expect(std::string_view fingerprint);

    bool is_connected() const { return m_outgoing.has_value(); }
    /// When a genuine packet last came.
    Time last_heard() const { return m_last_heard; }

    void send_media(ByteView packet) { send_closed(packet); }
    void send_control(ByteView packet) { send_closed(packet); }
    void open_channel(std::string_view label, bool reliable);
    void send_data(std::string_view label, std::string_view message);

    /// To be called every few milliseconds.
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
    Time m_last_packet; ///< without checks of the way
    Allowance m_allowance;
};

} // namespace velmo::forwarding
