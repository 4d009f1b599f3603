#pragma once
#include "core/media_messages.h"
#include "server/media/description.h"
#include "server/media/line.h"
#include "server/media/relay.h"
#include "server/media/transport.h"

#include <boost/asio/steady_timer.hpp>

#include <memory>

namespace velmo::forwarding {

class SizeChoice;

/// The connection on which a member gets what the others send.
class Subscriber {
public:
    Subscriber(UdpPort& port, const Certificate& certificate);

    void subscribe(PublishedTrack& track);
    void unsubscribe(const PublishedTrack& track);
    void take(const media::TrackSettings& settings);

    /// The next offer, when something has changed and the last one has been answered: one for all changes
    /// that came meanwhile. ADDRESS: at which the member has reached us.
    std::optional<media::Offer> next_offer(const std::string& address);
    void take(const media::Answer& answer);
    /// The member has lost its way, and maybe our last offer: it gets a new one.
    void restart();

    void send_data(std::string_view label, std::string_view message) {
        m_transport.send_data(label, message);
    }
    void set_thin_line(std::shared_ptr<ThinLine> line) { m_transport.thin_line = std::move(line); }
    void block_ways() { m_port.block_ways_of(m_transport); }
    Time last_heard() const { return m_transport.last_heard(); }

    /// To be called every few milliseconds.
    void tick(Time now);

private:
    /// One section of the description. It is used again once the member knows that it is free: else its
    /// client wouldn't notice that somebody else's track is there now.
    struct Place {
        std::string mid;
        Medium medium{};
        std::unique_ptr<Relay> relay{};
        bool is_offered = false; ///< in the last offer, with this track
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
    Line m_line;
    boost::asio::steady_timer m_trial;
    bool m_is_trying = false;
    std::shared_ptr<bool> m_alive = std::make_shared<bool>(true);
};

} // namespace velmo::forwarding
