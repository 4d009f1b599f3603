#pragma once
#include "server/media/publisher.h"
#include "server/media/subscriber.h"

namespace velmo::forwarding {

class Room;

/// A member's connection to the door. Everything but sound, pictures and members' own messages goes through
/// it.
class Signal {
public:
    virtual ~Signal() = default;
    virtual void send(const media::Response& response) = 0;
    /// Ends it once everything is sent.
    virtual void close() = 0;
    /// Ends it without a word.
    virtual void cut() = 0;
};

/// Somebody in a room, from joining to leaving. Between the two, connections may break and come back.
class Member {
public:
    /// How they reached the server.
    struct Arrival {
        std::shared_ptr<Signal> signal;
        std::string address; ///< ours, as they know it
    };
    Member(Room& room, UdpPort& port, const Certificate& certificate, std::string identity, std::string name,
           Arrival arrival);

    const std::string& identity() const { return m_identity; }
    const std::string& name() const { return m_name; }
    const std::string& sid() const { return m_sid; }
    media::Participant describe() const;

    void receive(const media::Request& request);
    void send(const media::Response& response) { m_arrival.signal->send(response); }

    Publisher& publisher() { return m_publisher; }
    Subscriber& subscriber() { return m_subscriber; }
    void note_change() { ++m_version; }
    /// Whether a message of this size may go to everybody. Some at once are fine, an endless flood isn't.
    bool may_say(std::size_t size) { return m_messages.take(static_cast<double>(size) + 1000, Clock::now()); }

    /// To be called every few milliseconds.
    void tick(Time now);

    /// The connection to the door broke; sound and pictures go on meanwhile.
    void lose_signal() { m_signal_lost = true; }
    bool is_on(const Signal& signal) const { return m_arrival.signal.get() == &signal; }
    void resume(Arrival arrival);
    Signal& signal() const { return *m_arrival.signal; }
    /// Faults that tests ask for.
    void set_thin_line(std::shared_ptr<ThinLine> line);
    void block_ways();
    bool is_lost(Time now) const;

    /// Says why, and that there is no way back with this stay.
    void end(media::Leave::Reason reason);

private:
    void take(const media::Offer& offer);
    void take(const media::Answer& answer) { m_subscriber.take(answer); }
    void take(const media::AddTrack& request);
    void take(const media::Mute& request);
    void take(const media::TrackSettings& settings) { m_subscriber.take(settings); }
    void take(const media::Leave& leave);
    void take(const media::Ping& ping);
    void take(std::int64_t ping);
    /// What a server like this one needs no words about.
    void take(const auto&) {}

    Room& m_room;
    std::string m_identity;
    std::string m_name;
    std::string m_sid;
    Arrival m_arrival;
    bool m_signal_lost = false;
    std::int64_t m_joined_at;
    std::uint32_t m_version = 1;
    Allowance m_messages{300'000};
    Publisher m_publisher;
    Subscriber m_subscriber;
};

} // namespace velmo::forwarding
