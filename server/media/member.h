#pragma once
#include "server/media/publisher.h"
#include "server/media/subscriber.h"

namespace velmo::forwarding {

class Room;

/// A participant's signalling connection. It carries everything except sound, pictures and messages between
/// participants.
class Signal {
public:
    virtual ~Signal() = default;
    virtual void send(const media::Response& response) = 0;
    /// Closes it once everything has been sent.
    virtual void close() = 0;
    /// Closes it without a message.
    virtual void cut() = 0;
};

/// A person in a room, from joining to leaving. Connections may break and be re-established in between.
class Member {
public:
    /// How they reached the server.
    struct Arrival {
        std::shared_ptr<Signal> signal;
        std::string address; ///< our address as they know it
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
    void mark_changed() { ++m_version; }
    /// Whether a message of this size may be sent to everybody. Short bursts are allowed, an endless flood
    /// isn't.
    bool may_say(std::size_t size) {
        return m_messages.spend(static_cast<double>(size) + 1000, Clock::now());
    }

    /// Call this every few milliseconds.
    void tick(Time now);

    /// The signalling connection broke; sound and pictures continue.
    void lose_signal() { m_signal_lost = true; }
    bool is_on(const Signal& signal) const { return m_arrival.signal.get() == &signal; }
    void resume(Arrival arrival);
    Signal& signal() const { return *m_arrival.signal; }
    /// Faults requested by tests.
    void set_thin_line(std::shared_ptr<ThinLine> line);
    void block_ways();
    bool is_lost(Time now) const;

    /// Tells them why, and that they can't return to this stay.
    void end(media::Leave::Reason reason);

private:
    void on(const media::Offer& offer);
    void on(const media::Answer& answer) { m_subscriber.on(answer); }
    void on(const media::AddTrack& request);
    void on(const media::Mute& request);
    void on(const media::TrackSettings& settings) { m_subscriber.on(settings); }
    void on(const media::Leave& leave);
    void on(const media::Ping& ping);
    void on(std::int64_t ping);
    /// ignores messages that don't concern a server like this one
    void on(const auto&) {}

    /// Others receive a track that they didn't, or that is something else now.
    void show(PublishedTrack& track);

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
