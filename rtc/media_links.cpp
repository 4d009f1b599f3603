#include "rtc/media_links.h"

#include "core/log.h"
#include "rtc/frame_filter.h"
#include "rtc/local_sound.h"
#include "rtc/local_video.h"
#include "rtc/remote_media.h"
#include "rtc/sdp_sound.h"

#include <algorithm>
#include <array>

namespace velmo::rtc {
namespace {

constexpr auto log_target = "velmo_rtc::server";

using webrtc::SdpType;

webrtc::MediaStreamTrackInterface* track_of(const Publication& publication) {
    if (const auto* sound = std::get_if<std::shared_ptr<LocalSound>>(&publication.track))
        return (*sound)->track().track().get();
    return std::get<std::shared_ptr<LocalVideo>>(publication.track)->track().track().get();
}

/// Sound has one encoding. A video has two: a smaller one for people with a slow line, and the full size.
void set_encodings(const Publication& publication, std::vector<webrtc::RtpEncodingParameters>& encodings) {
    const auto& limits = publication.limits;
    encodings.resize(publication.is_video() ? 2 : 1);
    for (auto& encoding : encodings) {
        encoding.active = true;
        if (limits.bits)
            encoding.max_bitrate_bps = *limits.bits;
        if (limits.frames)
            encoding.max_framerate = *limits.frames;
    }
    if (!publication.is_video())
        return;
    encodings[0].rid = "q";
    encodings[0].scale_resolution_down_by = 2;
    if (limits.bits)
        encodings[0].max_bitrate_bps = *limits.bits / 4;
    encodings[1].rid = "h";
    encodings[1].scale_resolution_down_by = 1;
}

webrtc::DegradationPreference preference(const Publication& publication) {
    if (!publication.limits.when_short)
        return webrtc::DegradationPreference::BALANCED;
    return *publication.limits.when_short == SendLimits::WhenShort::LowerRate
               ? webrtc::DegradationPreference::MAINTAIN_RESOLUTION
               : webrtc::DegradationPreference::DISABLED;
}

/// For other codecs, a different part of the frame would have to stay readable.
std::vector<webrtc::RtpCodecCapability> vp8() {
    auto codecs = Library::get().factory().GetRtpSenderCapabilities(cricket::MEDIA_TYPE_VIDEO).codecs;
    std::erase_if(codecs, [](const auto& codec) { return codec.name != "VP8" && codec.name != "rtx"; });
    return codecs;
}

/// While the description still names a track that is no longer sent, the library keeps its encoder, with a
/// thread and much memory.
std::string without_ended_tracks(std::string_view sdp) {
    std::string result;
    bool has_ended = false;
    const auto names_track = [](std::string_view line) {
        return std::ranges::any_of(std::array{"a=msid:", "a=ssrc", "a=rid:", "a=simulcast:"},
                                   [&](const char* mark) { return line.starts_with(mark); });
    };
    while (!sdp.empty()) {
        const auto line = sdp.substr(0, std::min(sdp.find('\n'), sdp.size() - 1) + 1);
        sdp.remove_prefix(line.size());
        if (line.starts_with("m="))
            has_ended = false;
        has_ended |= line.starts_with("a=inactive"); // comes before what names the track
        if (!has_ended || !names_track(line))
            result += line;
    }
    return result;
}

media::AddTrack announcement(const Publication& publication, std::string id) {
    media::AddTrack add{.cid = std::move(id),
                        .name = publication.name,
                        .type = publication.is_video() ? media::TrackType::Video : media::TrackType::Audio,
                        .disable_dtx = publication.stereo,
                        .source = publication.source,
                        .stereo = publication.stereo,
                        .disable_red = true, // Redundant copies would have to be encrypted separately.
                        .encryption = media::Encryption::Gcm};
    if (!publication.is_video())
        return add;
    const auto size = [](int length, int divisor) { return static_cast<std::uint32_t>(length / divisor); };
    add.width = size(publication.width, 1);
    add.height = size(publication.height, 1);
    const auto bits = publication.limits.bits.value_or(0);
    add.layers = {{.quality = media::Quality::Low,
                   .width = size(publication.width, 2),
                   .height = size(publication.height, 2),
                   .bitrate = size(bits, 4)},
                  {.quality = media::Quality::Medium,
                   .width = add.width,
                   .height = add.height,
                   .bitrate = size(bits, 1)}};
    add.codecs = {{.codec = "vp8", .cid = add.cid}};
    return add;
}

} // namespace

MediaLink::MediaLink(media::Target side, std::shared_ptr<FrameCipher> cipher, Listener listener)
    : Connection(log_target, {.tcp = true}), m_side(side), m_cipher(std::move(cipher)),
      m_listener(std::move(listener)) {}

std::unique_ptr<Channel> MediaLink::channel(::rtc::scoped_refptr<webrtc::DataChannelInterface> channel) {
    const auto listener = [this](PeerEvent event) {
        if (auto* message = std::get_if<peer_event::Message>(&event))
            tell(media_event::Message{std::move(message->content)});
    };
    return std::make_unique<Channel>(std::move(channel), listener, m_waiting);
}

::rtc::scoped_refptr<webrtc::FrameTransformerInterface> MediaLink::filter() const {
    return frame_filter(m_cipher);
}

void MediaLink::found(IceCandidate candidate) {
    tell(media_event::ToServer{{media::Trickle{write_ice_candidate(candidate), m_side}}});
}

void MediaLink::failed() { tell(media_event::Connection{m_side, media_event::Connection::Closed}); }

void MediaLink::OnConnectionChange(webrtc::PeerConnectionInterface::PeerConnectionState state) {
    using enum webrtc::PeerConnectionInterface::PeerConnectionState;
    using media_event::Connection;
    if (state == kConnected)
        tell(Connection{m_side, Connection::Up});
    else if (state == kDisconnected)
        tell(Connection{m_side, Connection::Down});
    else if (state == kFailed)
        tell(Connection{m_side, Connection::Lost});
}

void Publisher::open(const std::vector<IceServer>& servers) {
    if (!Connection::open(servers))
        return;
    webrtc::DataChannelInit reliable, lossy;
    lossy.ordered = false;
    lossy.maxRetransmits = 0;
    auto first = library()->CreateDataChannelOrError("_reliable", &reliable);
    auto second = library()->CreateDataChannelOrError("_lossy", &lossy);
    if (!first.ok() || !second.ok())
        return fail("channel", first.ok() ? second.error() : first.error());
    m_reliable = channel(first.MoveValue());
    m_lossy = channel(second.MoveValue());
    m_has_changed = true;
}

void Publisher::close() {
    m_reliable.reset();
    m_lossy.reset();
    m_places.clear();
    Connection::close();
}

void Publisher::publish(const Publication& publication) {
    if (!library())
        return;
    if (const auto known = m_places.find(publication.source); m_keeps && known != m_places.end())
        return publish_again(publication, *known->second->sender());
    unpublish(publication.source);
    webrtc::RtpTransceiverInit init;
    init.direction = webrtc::RtpTransceiverDirection::kSendOnly;
    init.stream_ids = {"velmo"};
    set_encodings(publication, init.send_encodings);
    const auto made = library()->AddTransceiver(::rtc::scoped_refptr(track_of(publication)), init);
    if (!made.ok())
        return fail(publication.name, made.error());
    const auto& place = m_places[publication.source] = made.value();
    const auto sender = place->sender();
    sender->SetEncoderToPacketizerFrameTransformer(filter());
    if (auto codecs = vp8(); publication.is_video())
        place->SetCodecPreferences(codecs);
    auto parameters = sender->GetParameters();
    parameters.degradation_preference = preference(publication);
    if (const auto error = sender->SetParameters(parameters); !error.ok())
        log::debug(log_target, "{}: {}", publication.name, error.message());
    tell(media_event::ToServer{{announcement(publication, sender->id())}});
    m_has_changed = true;
}

void Publisher::publish_again(const Publication& publication, webrtc::RtpSenderInterface& sender) {
    auto parameters = sender.GetParameters();
    set_encodings(publication, parameters.encodings);
    parameters.degradation_preference = preference(publication);
    if (const auto error = sender.SetParameters(parameters); !error.ok())
        log::debug(log_target, "{}: {}", publication.name, error.message());
    sender.SetTrack(track_of(publication));
    auto again = announcement(publication, sender.id());
    again.again = true;
    tell(media_event::ToServer{{std::move(again)}});
}

/// Unless the place is kept, it leaves the track's section of the description unused: LiveKit would mistake
/// the next track there for the same one, or ignore it. The transceiver isn't stopped either, or the library
/// would give its section to the next track, which LiveKit overlooks.
void Publisher::unpublish(media::TrackSource source) {
    if (const auto kept = m_places.find(source); m_keeps && kept != m_places.end()) {
        kept->second->sender()->SetTrack(nullptr);
        return;
    }
    const auto place = m_places.extract(source);
    if (place.empty())
        return;
    place.mapped()->sender()->SetTrack(nullptr);
    place.mapped()->SetDirectionWithError(webrtc::RtpTransceiverDirection::kInactive);
    m_has_changed = true;
}

void Publisher::set_wanted(media::TrackSource source,
                           const std::vector<media::SubscribedQuality>& qualities) {
    const auto place = m_places.find(source);
    if (place == m_places.end())
        return;
    auto parameters = place->second->sender()->GetParameters();
    for (const auto& [quality, enabled] : qualities) {
        const auto index = static_cast<std::size_t>(quality);
        if (index < parameters.encodings.size())
            parameters.encodings[index].active = enabled;
    }
    place->second->sender()->SetParameters(parameters);
}

std::string Publisher::edited(std::string sdp) { return with_repeats(without_ended_tracks(sdp)); }

void Publisher::send(ByteView message) {
    if (m_reliable)
        m_reliable->send(message, true);
}

void Publisher::offer_changes() {
    if (library() && m_has_changed && !m_awaits_answer) {
        m_has_changed = false;
        m_awaits_answer = true;
        offer();
    }
}

void Publisher::start_over() {
    m_has_changed = false;
    m_awaits_answer = true;
    restart();
}

void Publisher::described(SessionDescription description) {
    tell(media_event::ToServer{
        {media::Offer{{std::move(description.type), std::move(description.sdp), ++m_offers}}}});
}

void Publisher::on(const media::Answer& answer) {
    if (library() && m_awaits_answer && (answer.id == m_offers || answer.id == 0))
        apply(SdpType::kAnswer, answer.sdp);
}

void Publisher::applied(SdpType) {
    m_awaits_answer = false;
    offer_changes();
}

void Subscriber::close() {
    m_channels.clear();
    m_filtered.clear();
    Connection::close();
}

void Subscriber::on(media::Offer offer) {
    if (!library())
        return;
    if (m_current) {
        m_next = std::move(offer);
        return;
    }
    m_current = std::move(offer);
    m_current->sdp = without_repeats(m_current->sdp);
    apply(SdpType::kOffer, m_current->sdp);
}

void Subscriber::applied(SdpType) {
    look_for_tracks();
    answer();
}

void Subscriber::not_applied() { answer_next(); }

std::string Subscriber::edited(std::string sdp) { return with_stereo_as_offered(sdp, m_current->sdp); }

void Subscriber::described(SessionDescription description) {
    tell(media_event::ToServer{
        {media::Answer{{std::move(description.type), std::move(description.sdp), m_current->id}}}});
    answer_next();
}

void Subscriber::answer_next() {
    m_current.reset();
    if (auto next = std::exchange(m_next, std::nullopt))
        on(std::move(*next));
}

/// Called before the first frame. A newcomer may get the transceiver of somebody who left.
void Subscriber::OnTrack(::rtc::scoped_refptr<webrtc::RtpTransceiverInterface> transceiver) {
    std::erase_if(m_filtered, [](const auto& place) { return place->stopped(); });
    if (std::ranges::count(m_filtered, transceiver) > 0)
        return;
    transceiver->receiver()->SetDepacketizerToDecoderFrameTransformer(filter());
    m_filtered.push_back(std::move(transceiver));
}

/// The library doesn't report when a transceiver switches directly from one track to another.
void Subscriber::look_for_tracks() {
    for (const auto& transceiver : library()->GetTransceivers()) {
        const auto receiver = transceiver->receiver();
        const auto streams = receiver->stream_ids();
        const auto stream = streams.empty() ? std::string() : streams.front(); // "participant|track"
        if (std::exchange(m_arrived[transceiver->mid().value_or("")], stream) == stream)
            continue;
        const auto bar = stream.find('|');
        if (bar == stream.npos)
            continue;
        media_event::Arrived arrived{stream.substr(0, bar), stream.substr(bar + 1), {}};
        const auto track = receiver->track();
        if (transceiver->media_type() == cricket::MEDIA_TYPE_AUDIO)
            arrived.media = std::make_shared<RemoteSound>(
                ::rtc::scoped_refptr(static_cast<webrtc::AudioTrackInterface*>(track.get())));
        else
            arrived.media = std::make_shared<RemoteVideo>(
                ::rtc::scoped_refptr(static_cast<webrtc::VideoTrackInterface*>(track.get())));
        tell(std::move(arrived));
    }
}

void Subscriber::OnDataChannel(::rtc::scoped_refptr<webrtc::DataChannelInterface> opened) {
    m_channels.push_back(channel(std::move(opened)));
}

} // namespace velmo::rtc
