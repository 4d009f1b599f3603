#include "rtc/peer_link.h"

#include "core/log.h"
#include "net/server_address.h"
#include "rtc/channel.h"
#include "rtc/link_stats.h"
#include "rtc/local_sound.h"
#include "rtc/local_video.h"
#include "rtc/remote_media.h"

#include <map>

namespace velmo::rtc {
namespace {

constexpr auto log_target = "velmo_rtc::link";

using Description = std::unique_ptr<webrtc::SessionDescriptionInterface>;
using webrtc::SdpType;

class WhenCreated : public webrtc::CreateSessionDescriptionObserver {
public:
    using Then = std::function<void(webrtc::RTCErrorOr<Description>)>;
    explicit WhenCreated(Then then) : m_then(std::move(then)) {}

private:
    void OnSuccess(webrtc::SessionDescriptionInterface* made) override { m_then(Description(made)); }
    void OnFailure(webrtc::RTCError error) override { m_then(std::move(error)); }
    Then m_then;
};

class WhenApplied : public webrtc::SetLocalDescriptionObserverInterface,
                    public webrtc::SetRemoteDescriptionObserverInterface {
public:
    using Then = std::function<void(webrtc::RTCError)>;
    explicit WhenApplied(Then then) : m_then(std::move(then)) {}

private:
    void OnSetLocalDescriptionComplete(webrtc::RTCError error) override { m_then(std::move(error)); }
    void OnSetRemoteDescriptionComplete(webrtc::RTCError error) override { m_then(std::move(error)); }
    Then m_then;
};

webrtc::PeerConnectionInterface::RTCConfiguration configuration(const std::vector<IceServer>& servers,
                                                                bool relay_only) {
    webrtc::PeerConnectionInterface::RTCConfiguration result;
    for (const auto& server : servers) {
        auto& added = result.servers.emplace_back();
        added.urls = server.urls;
        added.username = server.username;
        added.password = server.credential;
    }
    result.sdp_semantics = webrtc::SdpSemantics::kUnifiedPlan;
    result.continual_gathering_policy = webrtc::PeerConnectionInterface::GATHER_CONTINUALLY;
    result.enable_implicit_rollback = true; // an offer of the other side takes the place of ours
    if (relay_only)
        result.type = webrtc::PeerConnectionInterface::kRelay;
    return result;
}

::rtc::scoped_refptr<webrtc::MediaStreamTrackInterface> track_of(const OutgoingTrack& outgoing) {
    if (const auto* sound = std::get_if<std::shared_ptr<LocalSound>>(&outgoing.source))
        return (*sound)->track().track();
    return std::get<std::shared_ptr<LocalVideo>>(outgoing.source)->track().track();
}

void apply(const SendLimits& limits, webrtc::RtpParameters& parameters) {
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

IceServer stun_server(std::string_view server_url) {
    const auto url = net::parse_server_url(server_url);
    return {{fmt::format("stun:{}:3478", url ? url->host : "")}};
}

/// What a link does on the library's thread. Whatever still runs there keeps it alive.
class PeerLink::Connection final : public webrtc::PeerConnectionObserver,
                                   public std::enable_shared_from_this<Connection> {
public:
    Connection(LinkConfig config, Listener listener)
        : m_config(std::move(config)), m_listener(std::move(listener)) {
        for (const auto& channel : m_config.channels)
            m_waiting[channel.id] = 0;
    }

    const LinkConfig& config() const { return m_config; }
    bool is_greater() const { return m_config.own_id > m_config.peer_id; }
    std::atomic<std::size_t>& waiting(int channel) { return m_waiting.at(channel); }

    /// Goes to the library's thread.
    template <class Work> void post(Work work) {
        Library::get().post([self = shared_from_this(), work = std::move(work)]() mutable { work(*self); });
    }

    void open();
    void close() {
        m_channels.clear();
        m_senders.clear();
        if (const auto closing = std::exchange(m_connection, nullptr))
            closing->Close();
    }
    void offer();
    void restart() {
        if (m_connection)
            m_connection->RestartIce();
        offer();
    }
    void set_ice_servers(const std::vector<IceServer>& servers);
    void limit(std::size_t track, const SendLimits& limits);
    void expect_bits(std::optional<int> bits);
    void count(std::optional<std::size_t> track, bool incoming, std::function<void(LinkCount)> then);
    void receive(const SignalPayload& payload);
    void send(int channel, ByteView message, bool binary) {
        if (const auto found = m_channels.find(channel); found != m_channels.end())
            found->second->send(message, binary);
    }

private:
    webrtc::RTCError add_channels();
    webrtc::RTCError add_tracks();
    ::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> last_video() const;
    void fail(std::string_view what, const webrtc::RTCError& error);
    void receive(const SessionDescription& description);
    void answer();
    void add_candidate(const IceCandidate& candidate);
    WhenCreated::Then describe_as(SdpType type);

    void OnSignalingChange(webrtc::PeerConnectionInterface::SignalingState) override {}
    void OnDataChannel(::rtc::scoped_refptr<webrtc::DataChannelInterface>) override {}
    void OnIceGatheringChange(webrtc::PeerConnectionInterface::IceGatheringState) override {}
    void OnIceCandidate(const webrtc::IceCandidateInterface* candidate) override;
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

    // On the library's thread only:
    ::rtc::scoped_refptr<webrtc::PeerConnectionInterface> m_connection;
    std::map<int, std::unique_ptr<Channel>> m_channels;
    std::vector<::rtc::scoped_refptr<webrtc::RtpSenderInterface>> m_senders;
    std::vector<IceCandidate> m_early; ///< came before the description that they belong to
    bool m_offering = false;           ///< an offer of ours is being made
    bool m_described = false;          ///< the other side has described itself
};

void PeerLink::Connection::open() {
    auto& factory = Library::get().factory();
    auto made = factory.CreatePeerConnectionOrError(configuration(m_config.ice_servers, m_config.relay_only),
                                                    webrtc::PeerConnectionDependencies(this));
    if (!made.ok())
        return fail("open", made.error());
    m_connection = made.MoveValue();
    if (const auto error = add_channels(); !error.ok())
        return fail("channel", error);
    if (const auto error = add_tracks(); !error.ok())
        return fail("track", error);
}

webrtc::RTCError PeerLink::Connection::add_channels() {
    for (const auto& [label, id] : m_config.channels) {
        webrtc::DataChannelInit init;
        init.negotiated = true;
        init.id = id;
        auto channel = m_connection->CreateDataChannelOrError(label, &init);
        if (!channel.ok())
            return channel.MoveError();
        m_channels[id] = std::make_unique<Channel>(channel.MoveValue(), m_listener, m_waiting.at(id));
    }
    return webrtc::RTCError::OK();
}

webrtc::RTCError PeerLink::Connection::add_tracks() {
    for (const auto& outgoing : m_config.tracks) {
        const auto streams =
            outgoing.stream.empty() ? std::vector<std::string>() : std::vector{outgoing.stream};
        auto sender = m_connection->AddTrack(track_of(outgoing), streams);
        if (!sender.ok())
            return sender.MoveError();
        m_senders.push_back(sender.MoveValue());
    }
    return webrtc::RTCError::OK();
}

void PeerLink::Connection::set_ice_servers(const std::vector<IceServer>& servers) {
    if (!m_connection)
        return;
    const auto error = m_connection->SetConfiguration(configuration(servers, m_config.relay_only));
    if (!error.ok())
        log::debug(log_target, "ice servers: {}", error.message());
}

void PeerLink::Connection::limit(std::size_t track, const SendLimits& limits) {
    if (track >= m_senders.size())
        return;
    auto parameters = m_senders[track]->GetParameters();
    apply(limits, parameters);
    const auto error = m_senders[track]->SetParameters(parameters);
    if (!error.ok())
        log::debug(log_target, "send limits: {}", error.message());
}

void PeerLink::Connection::expect_bits(std::optional<int> bits) {
    if (!m_connection)
        return;
    webrtc::BitrateSettings settings;
    if (bits) {
        settings.min_bitrate_bps = *bits / 2;
        settings.start_bitrate_bps = *bits;
    }
    m_connection->SetBitrate(settings);
}

/// None unless there are several.
::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> PeerLink::Connection::last_video() const {
    auto videos = m_connection->GetTransceivers();
    std::erase_if(videos, [](const auto& each) { return each->media_type() != cricket::MEDIA_TYPE_VIDEO; });
    return videos.size() > 1 ? videos.back() : nullptr;
}

void PeerLink::Connection::count(std::optional<std::size_t> track, bool incoming,
                                 std::function<void(LinkCount)> then) {
    if (!m_connection)
        return;
    const auto screen = incoming ? last_video() : nullptr;
    count_videos(*m_connection, track && *track < m_senders.size() ? m_senders[*track] : nullptr,
                 screen ? screen->receiver() : nullptr, std::move(then));
}

void PeerLink::Connection::OnTrack(::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> transceiver) {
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

void PeerLink::Connection::fail(std::string_view what, const webrtc::RTCError& error) {
    log::warn(log_target, "{}: {} ({})", what, error.message(), webrtc::ToString(error.type()));
    close();
    m_listener(peer_event::Failed{});
}

void PeerLink::Connection::offer() {
    if (!m_connection)
        return;
    m_offering = true;
    const auto observer = ::rtc::make_ref_counted<WhenCreated>(describe_as(SdpType::kOffer));
    m_connection->CreateOffer(observer.get(), {});
}

void PeerLink::Connection::answer() {
    const auto observer = ::rtc::make_ref_counted<WhenCreated>(describe_as(SdpType::kAnswer));
    m_connection->CreateAnswer(observer.get(), {});
}

/// Takes a new description of this side into use, and tells the other one.
WhenCreated::Then PeerLink::Connection::describe_as(SdpType type) {
    return [self = shared_from_this(), type](webrtc::RTCErrorOr<Description> made) {
        if (!self->m_connection || (type == SdpType::kOffer && !self->m_offering))
            return;
        if (!made.ok())
            return self->fail(webrtc::SdpTypeToString(type), made.error());
        auto description = made.MoveValue();
        SessionDescription text{webrtc::SdpTypeToString(type), {}};
        description->ToString(&text.sdp);
        if (self->m_config.edit_sdp) {
            text.sdp = self->m_config.edit_sdp(std::move(text.sdp));
            description = webrtc::CreateSessionDescription(type, text.sdp);
            if (!description)
                return self->fail("edited description", webrtc::RTCError(webrtc::RTCErrorType::SYNTAX_ERROR));
        }
        auto applied = [self, text = std::move(text)](const webrtc::RTCError& error) {
            self->m_offering = false;
            if (!self->m_connection)
                return;
            if (!error.ok())
                return self->fail(text.type, error);
            self->m_listener(peer_event::Signal{{.description = text}});
        };
        self->m_connection->SetLocalDescription(std::move(description),
                                                ::rtc::make_ref_counted<WhenApplied>(std::move(applied)));
    };
}

void PeerLink::Connection::receive(const SignalPayload& payload) {
    if (!m_connection)
        return;
    if (payload.description)
        receive(*payload.description);
    else if (payload.candidate && m_described)
        add_candidate(*payload.candidate);
    else if (payload.candidate)
        m_early.push_back(*payload.candidate);
}

void PeerLink::Connection::receive(const SessionDescription& description) {
    const auto type = webrtc::SdpTypeFromString(description.type);
    if (!type || type == SdpType::kRollback)
        return;
    const bool is_offer = type == SdpType::kOffer;
    const bool is_busy =
        m_offering || m_connection->signaling_state() != webrtc::PeerConnectionInterface::kStable;
    if (is_offer && is_busy && is_greater())
        return; // ours counts

    webrtc::SdpParseError error;
    auto parsed = webrtc::CreateSessionDescription(*type, description.sdp, &error);
    if (!parsed)
        return log::debug(log_target, "description: {} - {}", error.line, error.description);
    if (is_offer)
        m_offering = false;
    auto applied = [self = shared_from_this(), is_offer](const webrtc::RTCError& failure) {
        if (!self->m_connection)
            return;
        if (!failure.ok())
            return log::debug(log_target, "description: {}", failure.message());
        self->m_described = true;
        for (const auto& candidate : std::exchange(self->m_early, {}))
            self->add_candidate(candidate);
        if (is_offer)
            self->answer();
    };
    m_connection->SetRemoteDescription(std::move(parsed),
                                       ::rtc::make_ref_counted<WhenApplied>(std::move(applied)));
}

void PeerLink::Connection::add_candidate(const IceCandidate& candidate) {
    if (candidate.candidate.empty())
        return;
    webrtc::SdpParseError error;
    std::unique_ptr<webrtc::IceCandidateInterface> parsed(webrtc::CreateIceCandidate(
        candidate.sdp_mid.value_or(""), static_cast<int>(candidate.sdp_m_line_index.value_or(0)),
        candidate.candidate, &error));
    if (!parsed)
        return log::debug(log_target, "candidate: {} - {}", error.line, error.description);
    m_connection->AddIceCandidate(std::move(parsed), [](const webrtc::RTCError& refused) {
        if (!refused.ok())
            log::debug(log_target, "candidate: {}", refused.message());
    });
}

void PeerLink::Connection::OnIceCandidate(const webrtc::IceCandidateInterface* candidate) {
    IceCandidate own{
        .candidate = {}, .sdp_mid = candidate->sdp_mid(), .sdp_m_line_index = candidate->sdp_mline_index()};
    if (candidate->ToString(&own.candidate) && !own.candidate.empty())
        m_listener(peer_event::Signal{{.candidate = std::move(own)}});
}

PeerLink::PeerLink(LinkConfig config, Listener listener)
    : m_connection(std::make_shared<Connection>(std::move(config), std::move(listener))) {
    m_connection->post([](Connection& connection) { connection.open(); });
}
PeerLink::~PeerLink() {
    m_connection->post([](Connection& connection) { connection.close(); });
}

const std::string& PeerLink::peer() const { return m_connection->config().peer_id; }
bool PeerLink::makes_offers() const { return m_connection->is_greater(); }

void PeerLink::offer() {
    m_connection->post([](Connection& connection) { connection.offer(); });
}
void PeerLink::restart() {
    m_connection->post([](Connection& connection) { connection.restart(); });
}
void PeerLink::set_ice_servers(std::vector<IceServer> servers) {
    m_connection->post(
        [servers = std::move(servers)](Connection& connection) { connection.set_ice_servers(servers); });
}
void PeerLink::limit(std::size_t track, SendLimits limits) {
    m_connection->post([track, limits](Connection& connection) { connection.limit(track, limits); });
}
void PeerLink::count(std::optional<std::size_t> track, bool incoming, std::function<void(LinkCount)> then) {
    m_connection->post([track, incoming, then = std::move(then)](Connection& connection) mutable {
        connection.count(track, incoming, std::move(then));
    });
}
void PeerLink::expect_bits(std::optional<int> bits) {
    m_connection->post([bits](Connection& connection) { connection.expect_bits(bits); });
}
void PeerLink::receive(SignalPayload payload) {
    m_connection->post(
        [payload = std::move(payload)](Connection& connection) { connection.receive(payload); });
}

void PeerLink::send_text(int channel, std::string text) {
    m_connection->waiting(channel) += text.size();
    m_connection->post([channel, text = std::move(text)](Connection& connection) {
        connection.send(channel, bytes_of(text), false);
    });
}
void PeerLink::send(int channel, std::vector<Bytes> messages) {
    for (const auto& message : messages)
        m_connection->waiting(channel) += message.size();
    m_connection->post([channel, messages = std::move(messages)](Connection& connection) {
        for (const auto& message : messages)
            connection.send(channel, message, true);
    });
}
std::size_t PeerLink::waiting(int channel) const { return m_connection->waiting(channel); }

} // namespace velmo::rtc
