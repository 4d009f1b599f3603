#pragma once
#include "core/media_messages.h"
#include "rtc/channel.h"
#include "rtc/connection.h"
#include "rtc/frame_cipher.h"

#include <map>

/// A participant's two connections to a media server: one for what it sends, one for what it receives.
/// Everything happens on the library's thread.
namespace velmo::rtc {

class LocalSound;
class RemoteSound;
class RemoteVideo;

/// Sound or video to be sent to the other participants.
struct Publication {
    std::string name;
    media::TrackSource source{};
    std::variant<std::shared_ptr<LocalSound>, std::shared_ptr<LocalVideo>> track{};
    SendLimits limits{};
    int width = 0; ///< for a video, which is also sent at half this size
    int height = 0;
    bool stereo = false; ///< and without gaps, as music needs it

    bool is_video() const { return track.index() == 1; }
};

namespace media_event {

/// A message for the server.
struct ToServer {
    media::Request request;
};
/// Something that somebody in the room sends has arrived.
struct Arrived {
    std::string participant; ///< both are ids within the room
    std::string track;
    std::variant<std::shared_ptr<RemoteSound>, std::shared_ptr<RemoteVideo>> media;
};
/// A message from another participant.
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
        Closed, ///< the connection has failed and can't recover
    } state;
};

} // namespace media_event

using MediaEvent =
    std::variant<media_event::ToServer, media_event::Arrived, media_event::Message, media_event::Connection>;

class MediaLink : public Connection {
public:
    /// Called on the library's thread, which must not be held up.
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
    std::atomic<std::size_t> m_waiting = 0; ///< bytes in all channels
};

/// The connection for sending. It makes offers, one at a time.
class Publisher final : public MediaLink {
public:
    /// `keeps`: what is published again from the same source continues in the same place, which takes no
    /// offer and no new encoder. The server has to allow it.
    Publisher(std::shared_ptr<FrameCipher> cipher, Listener listener, bool keeps)
        : MediaLink(media::Target::Publisher, std::move(cipher), std::move(listener)), m_keeps(keeps) {}

    void open(const std::vector<IceServer>& servers);
    void close() override;

    /// Replaces what was sent from the same source. Others receive it after the next offer.
    void publish(const Publication& publication);
    void unpublish(media::TrackSource source);
    /// Sizes that nobody is watching aren't sent.
    void set_wanted(media::TrackSource source, const std::vector<media::SubscribedQuality>& qualities);
    void send(ByteView message);

    void offer_changes();
    void on(const media::Answer& answer);
    /// Makes a new offer over whatever connection there is now, because the server may have missed something.
    void start_over();

private:
    using Transceiver = ::rtc::scoped_refptr<webrtc::RtpTransceiverInterface>;
    void publish_again(const Publication& publication, webrtc::RtpSenderInterface& sender);
    void described(SessionDescription description) override;
    void applied(webrtc::SdpType type) override;
    std::string edited(std::string sdp) override;

    const bool m_keeps;
    std::map<media::TrackSource, Transceiver> m_places;
    std::unique_ptr<Channel> m_reliable, m_lossy;
    std::uint32_t m_offers = 0;
    bool m_awaits_answer = false; ///< the last offer hasn't been answered
    bool m_has_changed = false;   ///< since the last offer
};

/// The connection for receiving. It answers the server's offers.
class Subscriber final : public MediaLink {
public:
    Subscriber(std::shared_ptr<FrameCipher> cipher, Listener listener)
        : MediaLink(media::Target::Subscriber, std::move(cipher), std::move(listener)) {}

    void close() override;
    void on(media::Offer offer);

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
    std::optional<media::Offer> m_current; ///< the offer being answered
    std::optional<media::Offer> m_next;    ///< arrived in the meantime
    /// Transceivers whose frames are being decrypted; attaching a filter twice ends the program. A later
    /// transceiver may have the same name.
    std::vector<::rtc::scoped_refptr<webrtc::RtpTransceiverInterface>> m_filtered;
    std::map<std::string, std::string> m_arrived; ///< what was last reported, by transceiver
};

} // namespace velmo::rtc
