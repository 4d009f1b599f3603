#pragma once
#include "rtc/call_files.h"
#include "rtc/received_sounds.h"
#include "rtc/received_videos.h"
#include "rtc/shared_music.h"

#include <map>

namespace velmo::rtc {

/// One direct call from its first connection to its end. Everybody has a link to everybody else.
///
/// CallRoom looks after the connection to the account server, CallFiles after the files, and SharedMusic
/// after the sound of programs.
class CallTask : public OnStrand<CallTask> {
public:
    CallTask(const boost::asio::any_io_executor& executor, CallSetup setup, CallListener listener);

    std::shared_ptr<Video> video(std::string_view peer, VideoKind kind) const {
        return m_videos.find(peer, kind);
    }
    /// Switches to the strand by itself.
    static boost::asio::awaitable<std::map<std::string, PeerStats>> stats(std::shared_ptr<CallTask> task);

    // Call these on the strand:
    void start();
    void end();
    void set_microphone(bool on);
    void write(const std::string& text);
    void screen_changed(const ScreenQuality& quality);
    void watch(const std::string& peer, bool on);
    void set_volume(const std::string& peer, SoundKind kind, double volume) {
        m_sounds.set_volume(peer, kind, volume);
    }
    void share_sound(std::shared_ptr<LocalSound> sound, std::optional<std::string> app);
    void send_file(CallFile file) { m_files->send(std::move(file)); }

private:
    struct Peer : CallLink {
        bool ready = false; ///< the control channel is open: they are in the call
        bool failed = false;
        bool awaits_answer = false; ///< to our offer for another path
        bool verified = false;      ///< they have proved who they are
        bool closed_screen = false; ///< they aren't watching our screen
    };

    // The people in the room, and the links to them
    void on(const room_event::Welcome& event);
    void on(const room_event::PeerJoined& event);
    void on(const room_event::PeerLeft& event);
    void on(const room_event::Signal& event);
    void on(const room_event::Relay& event);
    void on(const room_event::RelayOff& event);
    template <class Other> void on(const Other&) {} // The rest is up to CallRoom.
    void renew_ice_servers();
    void meet(const std::string& peer);
    void part(const std::string& peer);
    void close_links();
    CallLink open_link(const std::string& peer, const std::optional<std::string>& channel, LinkConfig config,
                       CallLink::Listener listener);
    static void restart(Peer& link);
    void on(const std::string& peer, Peer& link, PeerEvent event);
    void greet(const std::string& peer, Peer& link);

    // What people tell each other
    void tell(const Peer& link, const CallMessage& message);
    void tell_all(const CallMessage& message);
    void hear(const std::string& peer, Peer& link, const call_message::Chat& message);
    void hear(const std::string& peer, Peer& link, const call_message::Screen& message);
    void hear(const std::string& peer, Peer& link, const call_message::Watch& message);
    void hear(const std::string& peer, Peer& link, const call_message::Caps& message);
    void hear(const std::string& peer, Peer& link, const call_message::Music& message);
    void hear(const std::string& peer, Peer& link, const call_message::Mic& message);
    void hear(const std::string& peer, Peer& link, const call_message::Caption& message);
    void hear(const std::string& peer, Peer& link, const call_message::Who& message);
    void hear(const std::string& peer, Peer& link, const call_message::FileMeta& message);
    void hear(const std::string&, Peer&, std::monostate) {}

    // Shared screens
    void apply_screen(Peer& link);
    void ramp_up_screen();
    boost::asio::awaitable<std::map<std::string, LinkCount>> count(std::vector<std::string> peers);
    boost::asio::awaitable<std::map<std::string, PeerStats>> stats();

    void tick();
    void report(CallReport report) { m_listener(std::move(report)); }

    CallSetup m_setup;
    const CallListener m_listener;

    const std::shared_ptr<CallRoom> m_room;
    const std::shared_ptr<CallFiles> m_files;
    SharedMusic m_music;
    std::map<std::string, Peer> m_peers;
    std::set<std::string> m_departed; ///< Signals that they sent before may still arrive.

    ReceivedSounds m_sounds{0.8};
    ReceivedVideos m_videos;
    bool m_shares_screen = false; ///< as last told to the others
    CallStats m_stats;

    unsigned m_tick_count = 0;
    Timer m_ticks, m_screen_ramp;
};

} // namespace velmo::rtc
