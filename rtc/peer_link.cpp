#include "rtc/peer_link.h"

#include "core/log.h"
#include "net/server_address.h"
#include "rtc/channel.h"
#include "rtc/connection.h"
#include "rtc/link_stats.h"
#include "rtc/local_sound.h"
#include "rtc/local_video.h"
#include "rtc/remote_media.h"

#include <algorithm>
#include <map>

namespace velmo::rtc {
namespace {

constexpr auto log_target = "velmo_rtc::link";

/// The assumed speed of a line until more is known: enough for a full camera picture. With less, the library
/// starts with a quarter of the size, which takes long to grow.
constexpr int first_bits = 1'000'000;

using webrtc::SdpType;

::rtc::scoped_refptr<webrtc::MediaStreamTrackInterface> track_of(const OutgoingTrack& outgoing) {
    if (const auto* sound = std::get_if<std::shared_ptr<LocalSound>>(&outgoing.source))
        return (*sound)->track().track();
    return std::get<std::shared_ptr<LocalVideo>>(outgoing.source)->track().track();
}

void set_limits(const SendLimits& limits, webrtc::RtpParameters& parameters) {
    for (auto& encoding : parameters.encodings) {
        if (limits.bits)
            encoding.max_bitrate_bps = *limits.bits;
        if (limits.frames)
            encoding.max_framerate = *limits.frames;
        if (limits.active)
            encoding.active = *limits.active;
    }
    if (limits.when_short)
        parameters.degradation_preference = *limits.when_short == SendLimits::WhenShort::LowerRate
                                                ? webrtc::DegradationPreference::MAINTAIN_RESOLUTION
                                                : webrtc::DegradationPreference::DISABLED;
}

} // namespace

SendLimits screen_limits(const ScreenQuality& quality) {
    constexpr int bits_for_text = 5'529'600;
    const double pixels = quality.size * (quality.size * 9 / 16.0);
    const auto bits = std::clamp(pixels * quality.rate * 0.1, 1'500'000.0, 25'000'000.0);
    return {.bits = quality.rate == 5 ? bits_for_text : static_cast<int>(bits),
            .frames = quality.rate,
            .when_short =
                quality.rate < 30 ? SendLimits::WhenShort::LowerRate : SendLimits::WhenShort::Nothing};
}

void wait_for_links() {
    if (Library::is_in_use())
        Library::get().wait();
}

IceServer stun_server(std::string_view server_url) {
    const auto url = net::parse_server_url(server_url);
    auto host = url ? url->host : std::string();
    if (host.contains(':'))
        host = "[" + host + "]";
    return {{fmt::format("stun:{}:3478", host)}};
}

/// The part of a link that runs on the library's thread.
class PeerLink::Link final : public Connection {
public:
    Link(LinkConfig config, Listener listener)
        : Connection(log_target, {.relay_only = config.relay_only}), m_config(std::move(config)),
          m_listener(std::move(listener)) {
        for (const auto& channel : m_config.channels)
            m_waiting[channel.id] = 0;
    }

    const LinkConfig& config() const { return m_config; }
    bool is_greater() const { return m_config.own_id > m_config.peer_id; }
    std::atomic<std::size_t>& waiting(int channel) { return m_waiting.at(channel); }

    void open();
    void close() override {
        m_channels.clear();
        m_senders.clear();
        Connection::close();
    }
    void limit(std::size_t track, const SendLimits& limits);
    void expect_bits(std::optional<int> bits);
    void count(std::optional<std::size_t> track, bool incoming, std::function<void(LinkCount)> then);
    void log_sound() const {
        if (library())
            log_incoming_sound(*library(), m_config.peer_id);
    }
    void receive(const SignalPayload& payload);
    void send(int channel, ByteView message, bool binary) {
        if (const auto found = m_channels.find(channel); found != m_channels.end())
            found->second->send(message, binary);
    }

private:
    webrtc::RTCError add_channels();
    webrtc::RTCError add_tracks();
    ::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> last_video() const;
    void receive(const SessionDescription& description);

    void described(SessionDescription description) override {
        m_listener(peer_event::Signal{{.description = std::move(description)}});
    }
    void found(IceCandidate candidate) override {
        m_listener(peer_event::Signal{{.candidate = std::move(candidate)}});
    }
    void applied(SdpType type) override {
        if (type == SdpType::kOffer)
            answer();
    }
    void failed() override { m_listener(peer_event::Failed{}); }
    std::string edited(std::string sdp) override {
        return m_config.edit_sdp ? m_config.edit_sdp(std::move(sdp)) : sdp;
    }

    void OnTrack(::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> transceiver) override;
    void
    OnStandardizedIceConnectionChange(webrtc::PeerConnectionInterface::IceConnectionState state) override {
        m_listener(peer_event::IceState{static_cast<peer_event::IceState::State>(state)});
    }
    void OnConnectionChange(webrtc::PeerConnectionInterface::PeerConnectionState state) override {
        if (state == webrtc::PeerConnectionInterface::PeerConnectionState::kFailed)
            m_listener(peer_event::Failed{});
    }

    const LinkConfig m_config;
    const Listener m_listener;
    std::map<int, std::atomic<std::size_t>> m_waiting;

    // Only accessed on the library's thread:
    std::map<int, std::unique_ptr<Channel>> m_channels;
    std::vector<::rtc::scoped_refptr<webrtc::RtpSenderInterface>> m_senders;
};

void PeerLink::Link::open() {
    if (!Connection::open(m_config.ice_servers))
        return;
    if (const auto error = add_channels(); !error.ok())
        return fail("channel", error);
    if (const auto error = add_tracks(); !error.ok())
        return fail("track", error);
    webrtc::BitrateSettings settings;
    settings.start_bitrate_bps = first_bits;
    library()->SetBitrate(settings);
}

webrtc::RTCError PeerLink::Link::add_channels() {
    for (const auto& [label, id, listener] : m_config.channels) {
        webrtc::DataChannelInit init;
        init.negotiated = true;
        init.id = id;
        auto channel = library()->CreateDataChannelOrError(label, &init);
        if (!channel.ok())
            return channel.MoveError();
        m_channels[id] = std::make_unique<Channel>(channel.MoveValue(), listener ? listener : m_listener,
                                                   m_waiting.at(id));
    }
    return webrtc::RTCError::OK();
}

webrtc::RTCError PeerLink::Link::add_tracks() {
    for (const auto& outgoing : m_config.tracks) {
        const auto streams =
            outgoing.stream.empty() ? std::vector<std::string>() : std::vector{outgoing.stream};
        auto sender = library()->AddTrack(track_of(outgoing), streams);
        if (!sender.ok())
            return sender.MoveError();
        m_senders.push_back(sender.MoveValue());
    }
    return webrtc::RTCError::OK();
}

void PeerLink::Link::limit(std::size_t track, const SendLimits& limits) {
    if (track >= m_senders.size())
        return;
    auto parameters = m_senders[track]->GetParameters();
    set_limits(limits, parameters);
    const auto error = m_senders[track]->SetParameters(parameters);
    if (!error.ok())
        log::debug(log_target, "send limits: {}", error.message());
}

void PeerLink::Link::expect_bits(std::optional<int> bits) {
    if (!library())
        return;
    webrtc::BitrateSettings settings;
    if (bits) {
        settings.min_bitrate_bps = *bits / 2;
        settings.start_bitrate_bps = *bits;
    }
    library()->SetBitrate(settings);
}

/// Returns nothing unless there are several.
::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> PeerLink::Link::last_video() const {
    auto videos = library()->GetTransceivers();
    std::erase_if(videos, [](const auto& each) { return each->media_type() != cricket::MEDIA_TYPE_VIDEO; });
    return videos.size() > 1 ? videos.back() : nullptr;
}

void PeerLink::Link::count(std::optional<std::size_t> track, bool incoming,
                           std::function<void(LinkCount)> then) {
    if (!library())
        return;
    const auto screen = incoming ? last_video() : nullptr;
    count_videos(*library(), track && *track < m_senders.size() ? m_senders[*track] : nullptr,
                 screen ? screen->receiver() : nullptr, std::move(then));
}

void PeerLink::Link::OnTrack(::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> transceiver) {
    const auto track = transceiver->receiver()->track();
    if (transceiver->media_type() == cricket::MEDIA_TYPE_AUDIO) {
        auto* sound = static_cast<webrtc::AudioTrackInterface*>(track.get());
        m_listener(peer_event::Sound{std::make_shared<RemoteSound>(::rtc::scoped_refptr(sound))});
    } else {
        auto* video = static_cast<webrtc::VideoTrackInterface*>(track.get());
        const auto last = last_video();
        const bool is_screen = last && last->mid() == transceiver->mid();
        m_listener(peer_event::Video{is_screen ? VideoKind::Screen : VideoKind::Camera,
                                     std::make_shared<RemoteVideo>(::rtc::scoped_refptr(video))});
    }
}

void PeerLink::Link::receive(const SignalPayload& payload) {
    if (!library())
        return;
    if (payload.description)
        receive(*payload.description);
    else if (payload.candidate)
        add_candidate(*payload.candidate);
}

void PeerLink::Link::receive(const SessionDescription& description) {
    const auto type = webrtc::SdpTypeFromString(description.type);
    if (!type || type == SdpType::kRollback)
        return;
    if (type == SdpType::kOffer && is_negotiating() && is_greater())
        return; // ours takes precedence
    apply(*type, description.sdp);
}

PeerLink::PeerLink(LinkConfig config, Listener listener)
    : m_link(std::make_shared<Link>(std::move(config), std::move(listener))) {
    post(m_link, [](Link& link) { link.open(); });
}
PeerLink::~PeerLink() {
    post(m_link, [](Link& link) { link.close(); });
}

const std::string& PeerLink::peer() const { return m_link->config().peer_id; }
bool PeerLink::makes_offers() const { return m_link->is_greater(); }

void PeerLink::offer() {
    post(m_link, [](Link& link) { link.offer(); });
}
void PeerLink::restart() {
    post(m_link, [](Link& link) { link.restart(); });
}
void PeerLink::set_ice_servers(std::vector<IceServer> servers) {
    post(m_link, [servers = std::move(servers)](Link& link) { link.set_ice_servers(servers); });
}
void PeerLink::limit(std::size_t track, SendLimits limits) {
    post(m_link, [track, limits](Link& link) { link.limit(track, limits); });
}
void PeerLink::count(std::optional<std::size_t> track, bool incoming, std::function<void(LinkCount)> then) {
    post(m_link, [track, incoming, then = std::move(then)](Link& link) mutable {
        link.count(track, incoming, std::move(then));
    });
}
void PeerLink::log_sound() {
    post(m_link, [](Link& link) { link.log_sound(); });
}
void PeerLink::expect_bits(std::optional<int> bits) {
    post(m_link, [bits](Link& link) { link.expect_bits(bits); });
}
void PeerLink::receive(SignalPayload payload) {
    post(m_link, [payload = std::move(payload)](Link& link) { link.receive(payload); });
}

void PeerLink::send_text(int channel, std::string text) {
    m_link->waiting(channel) += text.size();
    post(m_link,
         [channel, text = std::move(text)](Link& link) { link.send(channel, bytes_of(text), false); });
}
void PeerLink::send(int channel, std::vector<Bytes> messages) {
    for (const auto& message : messages)
        m_link->waiting(channel) += message.size();
    post(m_link, [channel, messages = std::move(messages)](Link& link) {
        for (const auto& message : messages)
            link.send(channel, message, true);
    });
}
std::size_t PeerLink::waiting(int channel) const { return m_link->waiting(channel); }

} // namespace velmo::rtc
