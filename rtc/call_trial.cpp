#include "rtc/call_trial.h"

#include "core/text.h"
#include "rtc/library.h"

#include <fmt/format.h>

#include <algorithm>
#include <future>
#include <ranges>

namespace velmo::rtc {
namespace {

using Offer = std::expected<std::string, std::string>;

/// Lives until the library has finished with it, whether or not somebody is still waiting.
class Offering : public webrtc::PeerConnectionObserver, public webrtc::CreateSessionDescriptionObserver {
public:
    std::future<Offer> answer() { return m_answer.get_future(); }

    /// Runs on the library's thread.
    void begin() {
        webrtc::PeerConnectionInterface::RTCConfiguration configuration;
        configuration.sdp_semantics = webrtc::SdpSemantics::kUnifiedPlan;
        configuration.continual_gathering_policy = webrtc::PeerConnectionInterface::GATHER_CONTINUALLY;
        auto made = Library::get().factory().CreatePeerConnectionOrError(
            configuration, webrtc::PeerConnectionDependencies(this));
        if (!made.ok())
            return fail("peer connection", made.error());
        m_connection = made.MoveValue();
        if (const auto sound = m_connection->AddTransceiver(cricket::MEDIA_TYPE_AUDIO); !sound.ok())
            return fail("audio transceiver", sound.error());
        if (const auto video = m_connection->AddTransceiver(cricket::MEDIA_TYPE_VIDEO); !video.ok())
            return fail("video transceiver", video.error());
        m_connection->CreateOffer(this, {});
    }

    /// Posted, because the connection can't be closed while it is calling us.
    void end(Offer offer) {
        Library::get().post([self = ::rtc::scoped_refptr(this), offer = std::move(offer)]() mutable {
            self->close(std::move(offer));
        });
    }

private:
    void close(Offer offer) {
        if (const auto closing = std::exchange(m_connection, nullptr))
            closing->Close();
        if (!std::exchange(m_answered, true))
            m_answer.set_value(std::move(offer));
    }

    void fail(std::string_view what, const webrtc::RTCError& error) {
        end(std::unexpected(
            fmt::format("{}: {} ({})", what, error.message(), webrtc::ToString(error.type()))));
    }

    void OnSuccess(webrtc::SessionDescriptionInterface* made) override {
        const std::unique_ptr<webrtc::SessionDescriptionInterface> description(made);
        std::string sdp;
        description->ToString(&sdp);
        end(std::move(sdp));
    }
    void OnFailure(webrtc::RTCError error) override { fail("offer", error); }

    void OnSignalingChange(webrtc::PeerConnectionInterface::SignalingState) override {}
    void OnDataChannel(::rtc::scoped_refptr<webrtc::DataChannelInterface>) override {}
    void OnIceGatheringChange(webrtc::PeerConnectionInterface::IceGatheringState) override {}
    void OnIceCandidate(const webrtc::IceCandidateInterface*) override {}

    std::promise<Offer> m_answer;
    bool m_answered = false;
    ::rtc::scoped_refptr<webrtc::PeerConnectionInterface> m_connection;
};

/// The lines without their carriage returns.
auto lines_of(std::string_view sdp) {
    return std::views::split(sdp, '\n') | std::views::transform([](const auto& range) {
               const std::string_view line(range.begin(), range.end());
               return line.substr(0, line.size() - (line.ends_with('\r') ? 1 : 0));
           });
}

} // namespace

Offer sample_offer(std::chrono::seconds patience) {
    const auto offering = ::rtc::make_ref_counted<Offering>();
    auto answer = offering->answer();
    Library::get().post([offering] { offering->begin(); });
    if (answer.wait_for(patience) == std::future_status::ready)
        return answer.get();
    const auto late = std::unexpected(fmt::format("offer: it took over {} s", patience.count()));
    offering->end(late);
    return late;
}

void prepare_calls() { Library::get(); }

bool offers_codec(std::string_view sdp, std::string_view codec) {
    const auto name = fmt::format(" {}/", codec);
    return std::ranges::any_of(lines_of(sdp), [&](std::string_view line) {
        return line.starts_with("a=rtpmap:") && text::lower(line).contains(name);
    });
}

std::size_t media_sections(std::string_view sdp) {
    return static_cast<std::size_t>(std::ranges::count_if(lines_of(sdp), [](std::string_view line) {
        return line.starts_with("m=audio") || line.starts_with("m=video");
    }));
}

} // namespace velmo::rtc
