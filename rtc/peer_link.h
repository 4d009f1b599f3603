#pragma once
#include "core/bytes.h"
#include "rtc/call_stats.h"
#include "rtc/signal_payload.h"
#include "rtc/video.h"

#include <functional>
#include <memory>
#include <string>
#include <variant>
#include <vector>

namespace velmo::rtc {

class LocalSound;
class RemoteSound;
class RemoteVideo;

/// A server that tells a side its public address or relays its traffic.
struct IceServer {
    std::vector<std::string> urls;
    std::string username{};
    std::string credential{};
};

/// Waits until no link is calling its listener, and until those that were given up are closed. Not on a
/// thread of the links.
void wait_for_links();

/// The account server's host can also tell addresses. The URL is its full WebSocket address.
IceServer stun_server(std::string_view server_url);

/// How to send one of the outgoing tracks. Values that aren't given stay the same.
struct SendLimits {
    enum class WhenShort : std::uint8_t { LowerRate, Nothing }; ///< what to reduce on a slow line or PC
    std::optional<int> bits{};                                  ///< per second
    std::optional<int> frames{};                                ///< per second
    std::optional<WhenShort> when_short{};
    std::optional<bool> active{};
};
/// For a shared screen of this quality.
SendLimits screen_limits(const ScreenQuality& quality);

namespace peer_event {

/// A signal for the other side, which can be delivered in any way.
struct Signal {
    SignalPayload payload;
};
struct ChannelState {
    enum State : std::uint8_t { Connecting, Open, Closing, Closed };
    int channel;
    State state;
};
struct Message {
    int channel;
    Bytes content;
    bool binary;
};
/// Everything that was queued on this channel has been sent.
struct Drained {
    int channel;
};
struct IceState {
    enum State : std::uint8_t { New, Checking, Connected, Completed, Failed, Disconnected, Closed };
    State state;
};
/// The connection couldn't be established, or was lost.
struct Failed {};
struct Sound {
    std::shared_ptr<RemoteSound> sound;
};
struct Video {
    VideoKind kind; ///< the last of several videos is the screen
    std::shared_ptr<RemoteVideo> video;
};

} // namespace peer_event

using PeerEvent =
    std::variant<peer_event::Signal, peer_event::ChannelState, peer_event::Message, peer_event::Drained,
                 peer_event::IceState, peer_event::Failed, peer_event::Sound, peer_event::Video>;

struct ChannelSpec {
    std::string label;
    int id;                                    ///< agreed beforehand
    std::function<void(PeerEvent)> listener{}; ///< for the channel's events, instead of the link's listener
};

/// Sound or video to send. Tracks with the same stream belong together.
struct OutgoingTrack {
    std::variant<std::shared_ptr<LocalSound>, std::shared_ptr<LocalVideo>> source;
    std::string stream{};
};

struct LinkConfig {
    std::string own_id{};
    std::string peer_id{}; ///< both as known to the signalling channel
    std::vector<IceServer> ice_servers{};
    std::vector<ChannelSpec> channels{};
    std::vector<OutgoingTrack> tracks{};
    /// Changes this side's description before anybody sees it.
    std::function<std::string(std::string sdp)> edit_sdp{};
    bool relay_only = false;
};

/// An encrypted direct connection to one other side. The side with the greater id makes the offers.
///
/// All functions can be called from any thread, and none blocks; their results arrive as events.
class PeerLink {
public:
    /// Called on a thread of the connection, which must not be kept waiting, and possibly once more while the
    /// link is being destroyed. The owner's executor may have ended by then, so a listener must not keep
    /// anything alive that has a strand or a timer there.
    using Listener = std::function<void(PeerEvent)>;

    PeerLink(LinkConfig config, Listener listener);
    /// Closes the connection.
    ~PeerLink();
    PeerLink(const PeerLink&) = delete;
    PeerLink& operator=(const PeerLink&) = delete;

    const std::string& peer() const;
    bool makes_offers() const;

    void offer();
    /// Looks for another path to the other side and sends an offer for it.
    void restart();
    /// Used the next time a path is sought.
    void set_ice_servers(std::vector<IceServer> servers);
    /// Takes a signal from the other side's link.
    void receive(SignalPayload payload);

    void send_text(int channel, std::string text);
    /// Messages are queued until the connection accepts them.
    void send(int channel, std::vector<Bytes> messages);
    /// The number of queued bytes.
    std::size_t waiting(int channel) const;

    /// `track` is an index into the configuration's tracks.
    void limit(std::size_t track, SendLimits limits);
    /// Starts at this rate instead of determining it slowly; nothing cancels that.
    void expect_bits(std::optional<int> bits_a_second);

    /// Counts one of the outgoing tracks and, if there are several incoming videos, the last of them. `then`
    /// is called on one of the connection's threads, or never if the link is destroyed.
    void count(std::optional<std::size_t> track, bool incoming, std::function<void(LinkCount)> then);

    /// Writes to the log how the other side's sound arrives.
    void log_sound();

private:
    class Link;
    std::shared_ptr<Link> m_link;
};

} // namespace velmo::rtc
