#pragma once
#include "rtc/media_links.h"
#include "rtc/on_strand.h"
#include "rtc/socket_session.h"

#include <set>

namespace velmo::rtc {

/// Events in a room of the media server. People are identified by their identities.
namespace media_room {

struct Joined {
    std::string identity; ///< our own identity
};
struct Came {
    std::string identity;
    std::string name;
};
struct Renamed {
    std::string identity;
    std::string name;
};
struct Left {
    std::string identity;
};
struct TrackCame {
    std::string identity;
    media::Track track;
    std::variant<std::shared_ptr<RemoteSound>, std::shared_ptr<RemoteVideo>> media;
};
struct TrackMuted {
    std::string identity;
    media::Track track; ///< includes whether it is muted now
};
struct TrackGone {
    std::string identity;
    media::Track track;
};
/// Everybody who has started or stopped speaking.
struct Speaking {
    std::vector<std::pair<std::string, bool>> changes;
};
/// A message from another participant, with its topic.
struct Message {
    std::string identity;
    std::string topic;
    std::string content;
};
/// Nobody can be heard any more, or can again.
struct Reconnecting {
    bool on;
};
/// The last event.
struct Ended {
    bool was_joined;
    std::string why; ///< for the log
};

} // namespace media_room

using MediaRoomEvent =
    std::variant<media_room::Joined, media_room::Came, media_room::Renamed, media_room::Left,
                 media_room::TrackCame, media_room::TrackMuted, media_room::TrackGone, media_room::Speaking,
                 media_room::Message, media_room::Reconnecting, media_room::Ended>;

/// Our participation in a room on a media server, using LiveKit's published protocol. A lost connection is
/// re-established; sound and pictures continue in the meantime if possible.
///
/// Must be used on the strand of its owner, which is also where its listener is called.
class MediaClient : public OnStrand<MediaClient> {
public:
    using Listener = std::function<void(MediaRoomEvent)>;

    MediaClient(Strand strand, const Room& room, LinkSettings settings, Listener listener);

    void join(std::string url, std::string token);
    /// Replaces the token with a newer one for the same place.
    void renew(std::string token) { m_token = std::move(token); }
    void leave();

    /// Replaces what was sent from the same source. Can be called before there is a room.
    void publish(Publication publication);
    void unpublish(media::TrackSource source);
    bool publishes(media::TrackSource source) const;
    /// Only informs the others.
    void set_muted(media::TrackSource source, bool muted);

    /// Whether the server should send us a track that somebody else publishes.
    void set_wanted(const std::string& identity, media::TrackSource source, bool wanted);
    void send(std::string topic, std::string content);

private:
    class SignalSocket;
    struct Own {
        Publication publication;
        bool muted = false;
        bool has_ended = false; ///< only its place is kept
        media::AddTrack announced{};
        media::Track track{}; ///< as the server knows it; has no id until the server has assigned one
    };
    struct Media {
        std::string participant;
        std::variant<std::shared_ptr<RemoteSound>, std::shared_ptr<RemoteVideo>> media;
    };

    void open_signal(bool resume);
    void take_end(const net::WebSocket::Failure& end);
    void connect_again(Timer::duration wait);
    void look_for_way_back(std::string_view why);
    void check_return();
    void tell_if_reconnecting();
    void begin_anew(std::string_view why);
    void end(std::string why);
    void ask_for_signal(Timer::duration longest);
    void say_pings();

    void on(const media::Response& response);
    void on(const media::Join& join);
    void on(const media::Reconnect& reconnect);
    void on(const media::Answer& answer);
    void on(const media::Offer& offer);
    void on(const media::Trickle& trickle);
    void on(const media::Update& update);
    void on(const media::TrackPublished& published);
    void on(const media::Leave& leave);
    void on(const media::Speakers& speakers);
    void on(const media::SubscribedQualities& wanted);
    void on(const std::string& token) { m_token = token; }
    void on(const media::Pong&) { m_answer.cancel(); }
    template <class Other> void on(const Other&) {}

    void on(media_event::ToServer event);
    void on(media_event::Arrived event);
    void on(const media_event::Message& event);
    void on(const media_event::Connection& event);

    void open_links(const std::vector<media::IceServer>& servers);
    void close_links();
    void send(const media::Request& request);
    void publish_on_link(const Publication& publication);
    void offer_soon();
    void update(const media::Participant& participant);
    void update_tracks(media::Participant& known, const std::vector<media::Track>& tracks);
    void part_from_all_but(const std::vector<media::Participant>& present);
    void part(const std::string& sid);
    void introduce(const std::string& track);
    const media::Participant* find(std::string_view sid) const;

    const LinkSettings m_settings;
    const Listener m_listener;
    const std::shared_ptr<FrameCipher> m_cipher;

    std::string m_url;
    std::string m_token;
    std::shared_ptr<SignalSocket> m_signal_socket;
    /// How many signalling connections were opened; events from earlier ones are ignored.
    std::uint64_t m_signal_sockets = 0;
    std::uint64_t m_stay = 0; ///< the same for the connections that carry sound and pictures
    std::shared_ptr<Publisher> m_publisher;
    std::shared_ptr<Subscriber> m_subscriber;
    bool m_was_joined = false;
    bool m_offers_soon = false;

    media::Participant m_self;   ///< has no id while we aren't in the room
    bool m_keeps_places = false; ///< see Publisher
    std::map<std::string, media::Participant, std::less<>> m_others; ///< by their ids for this stay
    std::map<std::string, Media, std::less<>>
        m_unknown; ///< tracks that arrived before we were told whose they are
    std::set<std::string, std::less<>> m_introduced; ///< tracks that have been reported
    std::set<std::string, std::less<>> m_speaking;   ///< identities
    std::map<media::TrackSource, Own> m_publications;
    std::set<std::string> m_unwanted; ///< tracks that the server shouldn't send

    std::set<media::Target> m_connected;
    bool m_has_signal = false;  ///< the signalling connection is open, and the server knows us
    bool m_missed_news = false; ///< somebody may have left while it was closed
    std::optional<Timer::time_point> m_way_back_until; ///< set while reconnecting
    Timer::time_point m_returned;                      ///< when the connection was last re-established
    bool m_is_reconnecting = false;                    ///< as last told
    int m_attempts = 0;                                ///< includes attempts that succeeded only for a moment
    Timer m_retry, m_pings, m_answer, m_down;
};

} // namespace velmo::rtc
