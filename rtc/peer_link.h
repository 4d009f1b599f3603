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

/// A server that tells a side its public address, or passes its traffic on.
struct IceServer {
    std::vector<std::string> urls;
    std::string username{};
    std::string credential{};
};

/// Waits until no link is calling its listener, and until those that were given up are closed. Not on a
/// thread of the links.
void wait_for_links();

/// The account server's host tells addresses as well. The URL is its full WebSocket address.
IceServer stun_server(std::string_view server_url);

struct ChannelSpec {
    std::string label;
    int id; ///< agreed upon beforehand
};

/// Sound or a video to send. Those of one stream belong together.
struct OutgoingTrack {
    std::variant<std::shared_ptr<LocalSound>, std::shared_ptr<LocalVideo>> source;
    std::string stream{};
};

struct LinkConfig {
    std::string own_id{};
    std::string peer_id{}; ///< both as they are known where the signals go
    std::vector<IceServer> ice_servers{};
    std::vector<ChannelSpec> channels{};
    std::vector<OutgoingTrack> tracks{};
    /// Changes the description of this side before anybody sees it.
    std::function<std::string(std::string sdp)> edit_sdp{};
    bool relay_only = false;
};

/// How one of the outgoing tracks is sent. What isn't given stays as it is.
struct SendLimits {
    enum class WhenShort : std::uint8_t { LowerRate, Nothing }; ///< what gives way on a slow line or PC
    std::optional<int> bits{};                                  ///< a second
    std::optional<int> frames{};                                ///< the same
    std::optional<WhenShort> when_short{};
    std::optional<bool> active{};
};

namespace peer_event {

/// For the other side: it goes there by whatever way there is.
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
/// Everything that this channel was given to send is on its way.
struct Drained {
    int channel;
};
struct IceState {
    enum State : std::uint8_t { New, Checking, Connected, Completed, Failed, Disconnected, Closed };
    State state;
};
/// There is no connection, or no more.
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

/// An encrypted connection straight to one other side. Of the two, the one whose id is greater makes the
/// offers.
///
/// Every function may be called from any thread, and none waits: what they lead to comes as events.
class PeerLink {
public:
    /// Called on a thread of the connection, which must not be kept waiting; also once more while the link is
    /// being given up. That may be after the end of the executor that its owner runs on: a listener doesn't
    /// keep alive what has a strand or a timer there.
    using Listener = std::function<void(PeerEvent)>;

    PeerLink(LinkConfig config, Listener listener);
    /// Closes the connection.
    ~PeerLink();
    PeerLink(const PeerLink&) = delete;
    PeerLink& operator=(const PeerLink&) = delete;

    const std::string& peer() const;
    bool makes_offers() const;

    void offer();
    /// Looks for another way to the other side, and offers it.
    void restart();
    /// For whatever way is looked for from now on.
    void set_ice_servers(std::vector<IceServer> servers);
    /// Takes what the other side's link gave out as a signal.
    void receive(SignalPayload payload);

    void send_text(int channel, std::string text);
    /// Messages wait here until the connection takes them.
    void send(int channel, std::vector<Bytes> messages);
    /// How many bytes of them wait.
    std::size_t waiting(int channel) const;

    /// TRACK counts as in the configuration.
    void limit(std::size_t track, SendLimits limits);
    /// Begins at this rate instead of finding it out slowly; none takes that back.
    void expect_bits(std::optional<int> bits_a_second);

    /// Counts one of the outgoing tracks, and the last of the incoming videos when there are several. THEN is
    /// called on a thread of the connection, or not at all when the link is given up.
    void count(std::optional<std::size_t> track, bool incoming, std::function<void(LinkCount)> then);

private:
    class Link;
    std::shared_ptr<Link> m_link;
};

} // namespace velmo::rtc
