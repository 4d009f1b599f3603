#include "rtc/connection.h"

#include "core/log.h"
#include "core/text.h"

#include <algorithm>
#include <map>
#include <pc/session_description.h>

namespace velmo::rtc {
namespace {

using Description = std::unique_ptr<webrtc::SessionDescriptionInterface>;
using webrtc::SdpType;

/// A side has a few ways for each of its addresses.
constexpr std::size_t most_early = 200;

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
                                                                Ways ways) {
    webrtc::PeerConnectionInterface::RTCConfiguration result;
    for (const auto& server : servers) {
        auto& added = result.servers.emplace_back();
        added.urls = server.urls;
        added.username = server.username;
        added.password = server.credential;
    }
    result.sdp_semantics = webrtc::SdpSemantics::kUnifiedPlan;
    result.continual_gathering_policy = webrtc::PeerConnectionInterface::GATHER_CONTINUALLY;
    // One way for all tracks. With one for each, the library's thread has so much to try out in a call of
    // four that on a busy machine it reads no answer for many seconds.
    result.bundle_policy = webrtc::PeerConnectionInterface::kBundlePolicyMaxBundle;
    result.enable_implicit_rollback = true; // an offer of the other side takes the place of ours
    // Otherwise the library fills up what a calm picture leaves free with empty packets, and a media server
    // passes them on to everybody.
    result.media_config.video.periodic_alr_bandwidth_probing = true;
    if (ways.relay_only)
        result.type = webrtc::PeerConnectionInterface::kRelay;
    if (!ways.tcp)
        result.tcp_candidate_policy = webrtc::PeerConnectionInterface::kTcpCandidatePolicyDisabled;
    return result;
}

const cricket::ContentInfo* section(const webrtc::SessionDescriptionInterface* description,
                                    std::size_t index) {
    if (!description || index >= description->description()->contents().size())
        return nullptr;
    return &description->description()->contents()[index];
}

/// Listens to channels that nobody asked for. Unheard, each could fill 16 MB of the memory.
struct Nobody final : webrtc::DataChannelObserver {
    void OnStateChange() override {}
    void OnMessage(const webrtc::DataBuffer&) override {}
};

using Transceivers = std::vector<::rtc::scoped_refptr<webrtc::RtpTransceiverInterface>>;

/// Whether it has a form for a video that we send, and makes sense of all its numbers.
bool has_codec(const cricket::VideoContentDescription& video) {
    using enum cricket::VideoCodec::CodecType;
    std::map<int, cricket::VideoCodec::CodecType> types;
    for (const auto& codec : video.codecs())
        if (!types.emplace(codec.id, codec.GetCodecType()).second)
            return false;
    const auto is_sound = [&](const cricket::VideoCodec& codec) {
        int repeated = 0;
        if (codec.GetCodecType() != CODEC_RTX)
            return true;
        const auto found = codec.GetParam("apt", &repeated) ? types.find(repeated) : types.end();
        return found != types.end() && (found->second == CODEC_VIDEO || found->second == CODEC_RED);
    };
    const auto is_known = [](const cricket::VideoCodec& codec) {
        return text::lower(codec.name) == "vp8" || text::lower(codec.name) == "vp9";
    };
    return std::ranges::all_of(video.codecs(), is_sound) && std::ranges::any_of(video.codecs(), is_known);
}

/// Whether it can be sent in pieces of a usual length.
bool has_length(const cricket::AudioCodec& codec) {
    int least = 20, most = 60;
    codec.GetParam("minptime", &least);
    codec.GetParam("maxptime", &most);
    return text::lower(codec.name) != "opus" || (least <= 20 && most >= 20) || (least <= 60 && most >= 60);
}

bool is_sent(const cricket::ContentInfo& section, const Transceivers& users) {
    return std::ranges::any_of(
        users, [&](const auto& user) { return user->mid() == section.mid() && user->sender()->track(); });
}

/// The library ends the program over some descriptions, instead of refusing them.
bool is_survivable(webrtc::PeerConnectionInterface& connection,
                   const webrtc::SessionDescriptionInterface& described) {
    const auto users = connection.GetTransceivers();
    for (const auto& now : described.description()->contents()) {
        if (now.type == cricket::MediaProtocolType::kSctp && now.rejected)
            return false; // The next offer would miss the channels.
        if (const auto* channels = now.media_description()->as_sctp();
            channels && channels->max_message_size() < 0)
            return false;
        if (const auto* sound = now.media_description()->as_audio();
            sound && !std::ranges::all_of(sound->codecs(), has_length))
            return false;
        const auto* video = now.rejected ? nullptr : now.media_description()->as_video();
        if (video && is_sent(now, users) && !has_codec(*video))
            return false;
    }
    return std::ranges::none_of(described.description()->transport_infos(), [](const auto& way) {
        return way.description.connection_role == cricket::CONNECTIONROLE_HOLDCONN;
    });
}

} // namespace

bool Connection::open(const std::vector<IceServer>& servers) {
    auto made = Library::get().factory().CreatePeerConnectionOrError(
        configuration(servers, m_ways), webrtc::PeerConnectionDependencies(this));
    if (!made.ok()) {
        fail("open", made.error());
        return false;
    }
    m_connection = made.MoveValue();
    return true;
}

void Connection::close() {
    if (const auto closing = std::exchange(m_connection, nullptr))
        closing->Close();
}

void Connection::fail(std::string_view what, const webrtc::RTCError& error) {
    log::warn(m_target, "{}: {} ({})", what, error.message(), webrtc::ToString(error.type()));
    // The library may be about to return from telling this. Closed meanwhile, it would tell it again, and end
    // the program over that.
    post(shared_from_this(), [](Connection& connection) { connection.close(); });
    failed();
}

void Connection::set_ice_servers(const std::vector<IceServer>& servers) {
    if (!m_connection)
        return;
    const auto error = m_connection->SetConfiguration(configuration(servers, m_ways));
    if (!error.ok())
        log::debug(m_target, "ice servers: {}", error.message());
}

void Connection::restart() {
    if (m_connection)
        m_connection->RestartIce();
    offer();
}

void Connection::offer() {
    m_offering = m_connection != nullptr;
    describe(SdpType::kOffer);
}

void Connection::answer() { describe(SdpType::kAnswer); }

bool Connection::is_negotiating() const {
    return m_offering || m_connection->signaling_state() != webrtc::PeerConnectionInterface::kStable;
}

void Connection::describe(SdpType type) {
    if (!m_connection)
        return;
    const auto then = [self = shared_from_this(), type,
                       offers = m_offers](webrtc::RTCErrorOr<Description> made) {
        // The library ends the program over the answer to an offer that a newer one has replaced.
        if (!self->m_connection || offers != self->m_offers || (type == SdpType::kOffer && !self->m_offering))
            return;
        if (made.ok())
            self->take_into_use(type, made.MoveValue());
        else
            self->fail(webrtc::SdpTypeToString(type), made.error());
    };
    const auto observer = ::rtc::make_ref_counted<WhenCreated>(then);
    if (type == SdpType::kOffer)
        m_connection->CreateOffer(observer.get(), {});
    else
        m_connection->CreateAnswer(observer.get(), {});
}

void Connection::take_into_use(SdpType type, Description made) {
    std::string sdp;
    made->ToString(&sdp);
    if (auto changed = edited(sdp); changed != sdp) {
        sdp = std::move(changed);
        made = webrtc::CreateSessionDescription(type, sdp);
        if (!made)
            return fail("edited description", webrtc::RTCError(webrtc::RTCErrorType::SYNTAX_ERROR));
    }
    auto then = [self = shared_from_this(), type, sdp](const webrtc::RTCError& error) {
        self->m_offering = false;
        if (!self->m_connection)
            return;
        if (!error.ok())
            return self->fail(webrtc::SdpTypeToString(type), error);
        self->described({webrtc::SdpTypeToString(type), sdp});
    };
    m_connection->SetLocalDescription(std::move(made), ::rtc::make_ref_counted<WhenApplied>(std::move(then)));
}

/// Whether an offer takes a refused section back into use before the library has parted with its last user.
/// While both sides negotiate, descriptions may still wait for their turn.
bool Connection::revives(const webrtc::SessionDescriptionInterface& offer) const {
    const bool is_settled = !is_negotiating();
    const auto users = m_connection->GetTransceivers();
    const auto is_in_use = [&](const cricket::ContentInfo* before) {
        return before && before->rejected &&
               (!is_settled ||
                std::ranges::any_of(users, [&](const auto& user) { return user->mid() == before->mid(); }));
    };
    const auto& sections = offer.description()->contents();
    for (std::size_t i = 0; i < sections.size(); ++i) {
        const auto refused = m_refused.find(i);
        if (!sections[i].rejected && ((!is_settled && refused != m_refused.end() && refused->second) ||
                                      is_in_use(section(m_connection->local_description(), i)) ||
                                      is_in_use(section(m_connection->remote_description(), i))))
            return true;
    }
    return false;
}

void Connection::apply(SdpType type, const std::string& sdp) {
    webrtc::SdpParseError unreadable;
    auto description = webrtc::CreateSessionDescription(type, sdp, &unreadable);
    if (!description) {
        log::debug(m_target, "description: {} - {}", unreadable.line, unreadable.description);
        return not_applied();
    }
    if (!is_survivable(*m_connection, *description) || (type == SdpType::kOffer && revives(*description))) {
        log::debug(m_target, "description: the library wouldn't survive it");
        return not_applied();
    }
    for (std::size_t i = 0; const auto& each : description->description()->contents())
        m_refused[i++] = each.rejected;
    if (type == SdpType::kOffer) {
        m_offering = false;
        ++m_offers;
    }
    auto then = [self = shared_from_this(), type](const webrtc::RTCError& error) {
        if (!self->m_connection)
            return;
        if (!error.ok()) {
            log::debug(self->m_target, "description: {}", error.message());
            return self->not_applied();
        }
        self->m_described = true;
        for (const auto& candidate : std::exchange(self->m_early, {}))
            self->add_candidate(candidate);
        self->applied(type);
    };
    m_connection->SetRemoteDescription(std::move(description),
                                       ::rtc::make_ref_counted<WhenApplied>(std::move(then)));
}

void Connection::add_candidate(const IceCandidate& candidate) {
    if (!m_connection || candidate.candidate.empty())
        return;
    if (!m_described) {
        if (m_early.size() < most_early)
            m_early.push_back(candidate);
        return;
    }
    webrtc::SdpParseError error;
    std::unique_ptr<webrtc::IceCandidateInterface> parsed(webrtc::CreateIceCandidate(
        candidate.sdp_mid.value_or(""), static_cast<int>(candidate.sdp_m_line_index.value_or(0)),
        candidate.candidate, &error));
    if (!parsed)
        return log::debug(m_target, "candidate: {} - {}", error.line, error.description);
    // Its turn may come when we have let go of the connection, which the library doesn't see to. The last one
    // to let go does so after the library has returned.
    m_connection->AddIceCandidate(std::move(parsed),
                                  [target = m_target, kept = m_connection](const webrtc::RTCError& refused) {
                                      if (!refused.ok())
                                          log::debug(target, "candidate: {}", refused.message());
                                      Library::get().post([kept] {});
                                  });
}

void Connection::OnDataChannel(::rtc::scoped_refptr<webrtc::DataChannelInterface> channel) {
    static auto& nobody = *new Nobody; // outlives the library's thread
    channel->RegisterObserver(&nobody);
}

void Connection::OnIceCandidate(const webrtc::IceCandidateInterface* candidate) {
    IceCandidate own{
        .candidate = {}, .sdp_mid = candidate->sdp_mid(), .sdp_m_line_index = candidate->sdp_mline_index()};
    if (candidate->ToString(&own.candidate) && !own.candidate.empty())
        found(std::move(own));
}

} // namespace velmo::rtc
