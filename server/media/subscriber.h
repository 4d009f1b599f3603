#pragma once
#include "core/media_messages.h"
#include "server/media/description.h"
#include "server/media/downlink.h"
#include "server/media/relay.h"
#include "server/media/transport.h"

#include <boost/asio/steady_timer.hpp>

#include <memory>

namespace velmo::forwarding {

class SizeChoice;

/// The connection on which a participant receives what the others send.
class Subscriber {
public:
    Subscriber(UdpPort& port, const Certificate& certificate);

    void subscribe(PublishedTrack& track);
    void unsubscribe(const PublishedTrack& track);
    void on(const media::TrackSettings& settings);

    /// The next offer, if something has changed and the last one has been answered. It covers all changes
    /// since then. `address` is the one under which the participant has reached us.
    std::optional<media::Offer> next_offer(const std::string& address);
    void on(const media::Answer& answer);
    /// The participant has lost its path and maybe our last offer, so it gets a new one.
    void restart();

    void send_data(std::string_view label, std::string_view message) {
        m_transport.send_data(label, message);
    }
    void set_thin_line(std::shared_ptr<ThinLine> line) { m_transport.thin_line = std::move(line); }
    void block_ways() { m_port.block_ways_of(m_transport); }
    Time last_heard() const { return m_transport.last_heard(); }

    /// Call this every few milliseconds.
    void tick(Time now);

private:
    /// A section of the description. It is only reused once the participant knows that it is free: otherwise
    /// its client wouldn't notice that it now contains somebody else's track.
    struct Place {
        std::string mid;
        Medium medium{};
        std::unique_ptr<Relay> relay{};
        bool is_offered = false; ///< part of the last offer, with this track
        bool is_free = true;
        media::TrackSettings settings{};
    };
    void receive_control(ByteView packet);
    Place& free_place(Medium medium);
    Relay* relay_of(std::uint32_t ssrc);
    void choose_sizes(Time now);
    bool is_time_to_try(const std::vector<SizeChoice>& choices, Time now);
    void try_out_line();

    const Certificate& m_certificate;
    UdpPort& m_port;
    std::vector<Place> m_places;
    bool m_has_changed = true;
    bool m_awaits_answer = false;
    int m_version = 0;
    Time m_last_choice, m_last_trial, m_next_try, m_try_until;
    Transport m_transport;
    Downlink m_downlink;
    boost::asio::steady_timer m_trial;
    bool m_is_trying = false;
    std::shared_ptr<bool> m_alive = std::make_shared<bool>(true);
};

} // namespace velmo::forwarding
