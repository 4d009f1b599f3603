#pragma once
#include "rtc/media_links.h"
#include "rtc/socket_session.h"

#include <boost/asio/steady_timer.hpp>

#include <set>

namespace velmo::rtc {

/// What happens in a room of the media server. People are named by their identities.
namespace media_room {

struct Joined {
    std::string identity; ///< ours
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
    media::Track track; ///< says whether it is muted now
};
struct TrackGone {
    std::string identity;
    media::Track track;
};
/// Everybody who speaks now, or ceased to.
struct Speaking {
    std::vector<std::pair<std::string, bool>> changes;
};
/// From another member, about something.
struct Message {
    std::string identity;
    std::string topic;
    std::string content;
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
                 media_room::Message, media_room::Ended>;

/// This side as a member of a room on a media server, by LiveKit's published protocol. A lost connection is
/// looked for again; sound and pictures go on meanwhile if they can.
///
/// It lives on the strand of whoever holds it, and calls them there.
class MediaClient : public std::enable_shared_from_this<MediaClient> {
public:
    using Strand = boost::asio::strand<boost::asio::any_io_executor>;
    using Listener = std::function<void(MediaRoomEvent)>;

    MediaClient(Strand strand, const Room& room, LinkSettings settings, Listener listener);

    void join(std::string url, std::string token);
    /// Another one for the same place, which lasts longer.
    void renew(std::string token) { m_token = std::move(token); }
    void leave();

    /// Takes the place of what was sent from that source. It may be called before there is a room.
    void publish(Publication publication);
    void unpublish(media::TrackSource source);
    bool publishes(media::TrackSource source) const { return m_publications.contains(source); }
    /// Only tells the others.
    void set_muted(media::TrackSource source, bool muted);

    /// Whether the server is to send us a track that somebody else publishes.
    void set_wanted(const std::string& identity, media::TrackSource source, bool wanted);
    void send(std::string topic, std::string content);

private:
    class Door;
    using Timer = boost::asio::steady_timer;
    struct Own {
        Publication publication;
        bool muted = false;
        media::AddTrack announced{};
        media::Track track{}; ///< as the server knows it; without an id until it has said so
    };
    struct Media {
        std::string participant;
        std::variant<std::shared_ptr<RemoteSound>, std::shared_ptr<RemoteVideo>> media;
    };

    template <class Work> void post(Work work);

    void open_door(bool resume);
    void take_end(const net::WebSocket::Failure& end);
    void connect_again(Timer::duration wait);
    void look_for_way_back(std::string_view why);
    void check_return();
    void begin_anew(std::string_view why);
    void end(std::string why);
    void ask_door(Timer::duration longest);
    void say_pings();

    void take(const media::Response& response);
    void take(const media::Join& join);
    void take(const media::Reconnect& reconnect);
    void take(const media::Answer& answer);
    void take(const media::Offer& offer);
    void take(const media::Trickle& trickle);
    void take(const media::Update& update);
    void take(const media::TrackPublished& published);
    void take(const media::Leave& leave);
    void take(const media::Speakers& speakers);
    void take(const media::SubscribedQualities& wanted);
    void take(const std::string& token) { m_token = token; }
    void take(const media::Pong&) { m_answer.cancel(); }
    template <class Other> void take(const Other&) {}

    void take(std::uint64_t stay, MediaEvent event);
    void take(media_event::ToServer event);
    void take(media_event::Arrived event);
    void take(const media_event::Message& event);
    void take(const media_event::Connection& event);

    void open_links(const std::vector<media::IceServer>& servers);
    void close_links();
    void send(const media::Request& request);
    void publish_on_link(const Publication& publication);
    void offer_soon();
    void update(const media::Participant& participant);
    void update_tracks(media::Participant& known, const std::vector<media::Track>& tracks);
    void part(const std::string& sid);
    void introduce(const std::string& track);
    const media::Participant* find(std::string_view sid) const;

    const Strand m_strand;
    const LinkSettings m_settings;
    const Listener m_listener;
    const std::shared_ptr<FrameCipher> m_cipher;

    std::string m_url;
    std::string m_token;
    std::shared_ptr<Door> m_door;
    std::uint64_t m_doors = 0; ///< how many were opened: what earlier ones still say doesn't count
    std::uint64_t m_stay = 0;  ///< the same for the connections of sound and pictures
    std::shared_ptr<Publisher> m_publisher;
    std::shared_ptr<Subscriber> m_subscriber;
    bool m_ended = false;
    bool m_was_joined = false;
    bool m_offers_soon = false;

    media::Participant m_self; ///< without an id while we aren't in the room
    std::map<std::string, media::Participant, std::less<>> m_others; ///< by their ids for this stay
    std::map<std::string, Media, std::less<>>
        m_unknown;                                   ///< tracks that came before the news of whose they are
    std::set<std::string, std::less<>> m_introduced; ///< tracks that were told of
    std::set<std::string, std::less<>> m_speaking;   ///< identities
    std::map<media::TrackSource, Own> m_publications;
    std::set<std::string> m_unwanted; ///< tracks that the server is to keep

    std::set<media::Target> m_connected;
    bool m_has_door = false;                           ///< it is open, and the server knows us
    std::optional<Timer::time_point> m_way_back_until; ///< set while we look for one
    Timer::time_point m_returned;                      ///< when the last one was found
    int m_attempts = 0; ///< also counts those that led back for no more than a moment
    Timer m_retry, m_pings, m_answer, m_down;
};

} // namespace velmo::rtc
