#include "rtc/link_stats.h"

#include "core/log.h"

#include <api/make_ref_counted.h>
#include <api/stats/rtc_stats_collector_callback.h>
#include <api/stats/rtcstats_objects.h>

namespace velmo::rtc {
namespace {

constexpr auto call_target = "velmo_rtc::call";

using Report = ::rtc::scoped_refptr<const webrtc::RTCStatsReport>;

class WhenCounted : public webrtc::RTCStatsCollectorCallback {
public:
    explicit WhenCounted(std::function<void(const Report&)> then) : m_then(std::move(then)) {}

private:
    void OnStatsDelivered(const Report& report) override { m_then(report); }
    std::function<void(const Report&)> m_then;
};

/// Reads what both directions have in common. Returns nothing unless it is a video.
template <class Stream>
std::optional<VideoCount> video(const webrtc::RTCStatsReport& report, const Stream& stream) {
    if (stream.kind.ValueOrDefault("") != "video")
        return std::nullopt;
    VideoCount count;
    count.stats.width = static_cast<int>(stream.frame_width.ValueOrDefault(0));
    count.stats.height = static_cast<int>(stream.frame_height.ValueOrDefault(0));
    count.stats.frames = stream.frames_per_second.ValueOrDefault(0);
    if (const auto* codec = report.GetAs<webrtc::RTCCodecStats>(stream.codec_id.ValueOrDefault("")))
        count.stats.codec = codec->mime_type.ValueOrDefault("");
    return count;
}

std::optional<VideoCount> incoming(const webrtc::RTCStatsReport& report) {
    for (const auto* stream : report.GetStatsOfType<webrtc::RTCInboundRTPStreamStats>()) {
        if (auto count = video(report, *stream)) {
            count->bytes = stream->bytes_received.ValueOrDefault(0);
            count->stats.implementation = stream->decoder_implementation.ValueOrDefault("");
            return count;
        }
    }
    return std::nullopt;
}

/// The library doesn't report a limitation when it drops frames.
std::string limitation(const webrtc::RTCStatsReport& report,
                       const webrtc::RTCOutboundRTPStreamStats& stream) {
    auto reason = stream.quality_limitation_reason.ValueOrDefault("none");
    if (reason != "none")
        return reason;
    const auto* source = report.GetAs<webrtc::RTCVideoSourceStats>(stream.media_source_id.ValueOrDefault(""));
    const auto captured = source ? source->frames_per_second.ValueOrDefault(0) : 0;
    return captured >= 5 && stream.frames_per_second.ValueOrDefault(0) < 0.85 * captured ? "bandwidth" : "";
}

std::optional<VideoCount> outgoing(const webrtc::RTCStatsReport& report) {
    for (const auto* stream : report.GetStatsOfType<webrtc::RTCOutboundRTPStreamStats>()) {
        if (auto count = video(report, *stream)) {
            count->bytes = stream->bytes_sent.ValueOrDefault(0);
            count->target_bits = stream->target_bitrate.ValueOrDefault(0);
            count->stats.implementation = stream->encoder_implementation.ValueOrDefault("");
            count->stats.limitation = limitation(report, *stream);
            return count;
        }
    }
    return std::nullopt;
}

} // namespace

void count_videos(webrtc::PeerConnectionInterface& connection,
                  ::rtc::scoped_refptr<webrtc::RtpSenderInterface> sender,
                  ::rtc::scoped_refptr<webrtc::RtpReceiverInterface> receiver,
                  std::function<void(LinkCount)> then) {
    const auto then_incoming = [kept = ::rtc::scoped_refptr(&connection), receiver = std::move(receiver),
                                then = std::move(then)](std::optional<VideoCount> out) {
        if (!receiver)
            return then({.outgoing = std::move(out)});
        const auto finish = [then, out = std::move(out)](const Report& report) {
            then({.incoming = incoming(*report), .outgoing = out});
        };
        kept->GetStats(receiver, ::rtc::make_ref_counted<WhenCounted>(finish));
    };
    if (!sender)
        return then_incoming(std::nullopt);
    const auto go_on = [then_incoming](const Report& report) { then_incoming(outgoing(*report)); };
    connection.GetStats(std::move(sender), ::rtc::make_ref_counted<WhenCounted>(go_on));
}

void log_incoming_sound(webrtc::PeerConnectionInterface& connection, std::string_view peer) {
    const auto write = [peer = std::string(peer)](const Report& report) {
        for (const auto* stream : report->GetStatsOfType<webrtc::RTCInboundRTPStreamStats>())
            if (stream->kind.ValueOrDefault("") == "audio")
                log::write(log::Level::Trace, call_target,
                           "call: from {}: {} packets, {} samples played, {} concealed", peer.substr(0, 4),
                           stream->packets_received.ValueOrDefault(0),
                           stream->total_samples_received.ValueOrDefault(0),
                           stream->concealed_samples.ValueOrDefault(0));
    };
    connection.GetStats(::rtc::make_ref_counted<WhenCounted>(write).get());
}

} // namespace velmo::rtc
