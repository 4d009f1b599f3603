#pragma once
#include "rtc/media_client.h"
#include "rtc/on_strand.h"
#include "rtc/received_sounds.h"
#include "rtc/received_videos.h"
#include "rtc/server_call.h"
#include "rtc/signaling.h"

namespace velmo::rtc {

/// A server call from its first connection to its end.
///
/// The account server says where the call is hosted, and receives the host's requests. If the connection to
/// it breaks, the call continues, and this side joins the room again with the same id.
class ServerCallTask : public OnStrand<ServerCallTask> {
public:
    ServerCallTask(const boost::asio::any_io_executor& executor, ServerCallSetup setup,
                   CallListener listener);

    std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const {
        return m_videos.find(peer, kind);
    }

    // Call these on the strand:
    void start();
    void end();
    void set_microphone(bool on);
    void camera_changed();
    void screen_changed(const ScreenQuality& quality);
    void watch(const std::string& peer, bool on);
    void set_volume(const std::string& peer, SoundKind kind, double volume) {
        m_sounds.set_volume(peer, kind, volume);
    }
    void share_sound(std::shared_ptr<LocalSound> sound, const std::optional<std::string>& app);
    void tell(const CallMessage& message);
    void lock(bool on);
    void remove(const std::string& peer);
    void end_for_everyone();

private:
    // The room on the account server
    void connect();
    void on(const room_event::State& event);
    void on(const room_event::MediaRoom& event);
    void on(const room_event::RoomClosed& event);
    void on(const room_event::CallWarning& event);
    void on(const room_event::CallAck& event);
    void on(const room_event::Error& event);
    template <class Other> void on(const Other&) {} // ignores events of direct calls
    void lose_connection();
    void finish(CallReport why);
    /// Sends a request of the host.
    void ask(json::Object frame);
    std::optional<json::Object> answered(std::string_view id);

    // The room on the media server
    void on(const media_room::Joined& event);
    void on(const media_room::Came& event);
    void on(const media_room::Renamed& event);
    void on(const media_room::Left& event);
    void on(const media_room::TrackCame& event);
    void on(const media_room::TrackMuted& event);
    void on(const media_room::TrackGone& event);
    void on(const media_room::Speaking& event);
    void on(const media_room::Message& event);
    void on(const media_room::Reconnecting& event);
    void on(const media_room::Ended& event);
    void publish_screen();

    void tick();
    void report_videos();
    void report(CallReport report) { m_listener(std::move(report)); }

    ServerCallSetup m_setup;
    const CallListener m_listener;

    const std::string m_peer = random_id(); ///< our own id, which stays the same after reconnecting
    const Secret<32> m_place_key = Secret<32>::random();
    std::string m_own_id; ///< our id on the media server
    std::optional<Signaling> m_signaling;
    std::uint64_t m_connection = 0; ///< the number of the current connection
    enum class Relation : std::uint8_t { Joining, Joined, Rejoining, GivenUp };
    Relation m_relation = Relation::Joining; ///< with the account server's room
    int m_attempts = 0;
    std::vector<json::Object> m_requests; ///< requests of the host that haven't been answered

    std::shared_ptr<MediaClient> m_media;
    bool m_is_joined = false; ///< in the media server's room
    ReceivedVideos m_videos;
    ReceivedSounds m_sounds;

    Timer m_ticks, m_reconnect;
};

} // namespace velmo::rtc
