#pragma once
#include "core/media_messages.h"
#include "rtc/channel.h"
#include "rtc/connection.h"
#include "rtc/frame_cipher.h"

#include <map>

/// The two connections of a member to a media server: one for what it sends, one for what it gets. All of it
/// happens on the library's thread.
namespace velmo::rtc {

class LocalSound;
class RemoteSound;
class RemoteVideo;

/// Sound or a video that goes out, as its members shall get it.
struct Publication {
    std::string name;
    media::TrackSource source{};
    std::variant<std::shared_ptr<LocalSound>, std::shared_ptr<LocalVideo>> track{};
    SendLimits limits{};
    int width = 0; ///< of a video; a second one of half that size goes out beside it
    int height = 0;
    bool stereo = false; ///< and without gaps: for music

    bool is_video() const { return track.index() == 1; }
};

namespace media_event {

/// For the server.
struct ToServer {
    media::Request request;
};
/// Something that somebody in the room sends has arrived.
struct Arrived {
    std::string participant; ///< both are ids of the room
    std::string track;
    std::variant<std::shared_ptr<RemoteSound>, std::shared_ptr<RemoteVideo>> media;
};
/// From another member.
struct Message {
    Bytes content;
};
struct Connection {
    media::Target side;
    enum State : std::uint8_t {
        Up,
        Rerouted, ///< still up, but over another way
        Down,
        Lost,
        Closed, ///< it makes no sense any more, and never comes back
    } state;
};

} // namespace media_event

using MediaEvent =
    std::variant<media_event::ToServer, media_event::Arrived, media_event::Message, media_event::Connection>;

class MediaLink : public Connection {
public:
    /// Called on the library's thread, which must not be kept waiting.
    using Listener = std::function<void(MediaEvent)>;

    void open(const std::vector<IceServer>& servers) { Connection::open(servers); }

protected:
    MediaLink(media::Target side, std::shared_ptr<FrameCipher> cipher, Listener listener);

    void tell(MediaEvent event) const { m_listener(std::move(event)); }
    std::unique_ptr<Channel> channel(::rtc::scoped_refptr<webrtc::DataChannelInterface> channel);
    ::rtc::scoped_refptr<webrtc::FrameTransformerInterface> filter() const;

private:
    void found(IceCandidate candidate) override;
    void failed() override;
    void OnConnectionChange(webrtc::PeerConnectionInterface::PeerConnectionState state) override;
    void OnIceSelectedCandidatePairChanged(const cricket::CandidatePairChangeEvent&) override {
        tell(media_event::Connection{m_side, media_event::Connection::Rerouted});
    }

    const media::Target m_side;
    const std::shared_ptr<FrameCipher> m_cipher;
    const Listener m_listener;
    std::atomic<std::size_t> m_waiting = 0; ///< bytes, in all channels
};

/// Makes the offers, one at a time.
class Publisher final : public MediaLink {
public:
    Publisher(std::shared_ptr<FrameCipher> cipher, Listener listener)
        : MediaLink(media::Target::Publisher, std::move(cipher), std::move(listener)) {}

    void open(const std::vector<IceServer>& servers);
    void close() override;

    /// Takes the place of what was sent from that source. Others get it after the next offer.
    void publish(const Publication& publication);
    void unpublish(media::TrackSource source);
    /// Sizes that nobody watches aren't sent.
    void set_wanted(media::TrackSource source, const std::vector<media::SubscribedQuality>& qualities);
    void send(ByteView message);

    void offer_changes();
    void take(const media::Answer& answer);
    /// Offers anew after the server may have missed something, by whatever way there is now.
    void start_over();

private:
    using Transceiver = ::rtc::scoped_refptr<webrtc::RtpTransceiverInterface>;
    void described(SessionDescription description) override;
    void applied(webrtc::SdpType type) override;
    std::string edited(std::string sdp) override;

    std::map<media::TrackSource, Transceiver> m_places;
    std::unique_ptr<Channel> m_reliable, m_lossy;
    std::uint32_t m_offers = 0;
    bool m_awaits_answer = false; ///< to the last of them
    bool m_has_changed = false;   ///< since the last offer
};

/// Answers the server's offers.
class Subscriber final : public MediaLink {
public:
    Subscriber(std::shared_ptr<FrameCipher> cipher, Listener listener)
        : MediaLink(media::Target::Subscriber, std::move(cipher), std::move(listener)) {}

    void close() override;
    void take(media::Offer offer);

private:
    void described(SessionDescription description) override;
    void applied(webrtc::SdpType type) override;
    void not_applied() override;
    std::string edited(std::string sdp) override;
    void answer_next();
    void look_for_tracks();

    void OnTrack(::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> transceiver) override;
    void OnDataChannel(::rtc::scoped_refptr<webrtc::DataChannelInterface> channel) override;

    std::vector<std::unique_ptr<Channel>> m_channels;
    std::optional<media::Offer> m_current; ///< the one that is being answered
    std::optional<media::Offer> m_next;    ///< came meanwhile
    /// Places whose frames are opened; twice ends the program. A later place may bear the same name.
    std::vector<::rtc::scoped_refptr<webrtc::RtpTransceiverInterface>> m_filtered;
    std::map<std::string, std::string> m_arrived; ///< by place: what was last told of it
};

} // namespace velmo::rtc
