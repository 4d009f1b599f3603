#include "server/media/line.h"

#include "server/media/big_endian.h"
#include "server/media/description.h"

#include <api/rtc_event_log/rtc_event_log.h>
#include <api/transport/field_trial_based_config.h>
#include <api/transport/goog_cc_factory.h>
#include <deque>
#include <modules/rtp_rtcp/source/rtcp_packet/common_header.h>
#include <modules/rtp_rtcp/source/rtcp_packet/transport_feedback.h>

namespace velmo::forwarding {

namespace {

constexpr std::uint16_t short_extensions = 0xBEDE;
constexpr std::size_t most_unreported = 5000;
constexpr auto estimate_every = 25ms;

webrtc::Timestamp timestamp(Time time) {
    return webrtc::Timestamp::Micros(
        std::chrono::duration_cast<std::chrono::microseconds>(time.time_since_epoch()).count());
}

} // namespace

/// The estimator that members use themselves for what they send.
class Line::Estimate {
public:
    Estimate() {
        webrtc::NetworkControllerConfig config;
        config.constraints.at_time = timestamp(Clock::now());
        config.constraints.min_data_rate = webrtc::DataRate::KilobitsPerSec(30);
        config.constraints.starting_rate = webrtc::DataRate::KilobitsPerSec(1'000);
        config.constraints.max_data_rate = webrtc::DataRate::KilobitsPerSec(100'000);
        config.key_value_config = &m_trials;
        config.event_log = &m_log; // It can't be without one.
        webrtc::GoogCcFactoryConfig how;
        how.feedback_only = true;
        m_control = webrtc::GoogCcNetworkControllerFactory(std::move(how)).Create(config);
        webrtc::NetworkAvailability available;
        available.at_time = config.constraints.at_time;
        available.network_available = true;
        take(m_control->OnNetworkAvailability(available));
    }

    void note_sent(std::size_t size, Time now) {
        webrtc::SentPacket sent;
        sent.send_time = timestamp(now);
        sent.size = webrtc::DataSize::Bytes(static_cast<std::int64_t>(size));
        sent.sequence_number = ++m_number;
        take(m_control->OnSentPacket(sent));
        m_unreported.push_back(sent);
        if (m_unreported.size() > most_unreported)
            m_unreported.pop_front();
    }

    void take(const webrtc::rtcp::TransportFeedback& report, Time now) {
        webrtc::TransportPacketsFeedback feedback;
        feedback.feedback_time = timestamp(now);
        // The member's clock tells only differences. It counts from where we first hear of it.
        m_member_time =
            m_last_base ? m_member_time + report.GetBaseDelta(*m_last_base) : feedback.feedback_time;
        m_last_base = report.BaseTime();
        auto arrived = m_member_time;
        for (const auto& packet : report.GetAllPackets()) {
            arrived += packet.delta();
            const auto* sent = sent_packet(packet.sequence_number());
            if (!sent)
                continue;
            auto& result = feedback.packet_feedbacks.emplace_back();
            result.sent_packet = *sent;
            if (packet.received())
                result.receive_time = arrived;
        }
        if (!feedback.packet_feedbacks.empty())
            take(m_control->OnTransportPacketsFeedback(feedback));
    }

    void tick(Time now) {
        if (now - m_last_tick < estimate_every)
            return;
        m_last_tick = now;
        webrtc::ProcessInterval interval;
        interval.at_time = timestamp(now);
        take(m_control->OnProcessInterval(interval));
    }

    std::int64_t rate() const { return m_rate; }

private:
    void take(const webrtc::NetworkControlUpdate& update) {
        if (update.target_rate)
            m_rate = update.target_rate->target_rate.bps();
    }

    const webrtc::SentPacket* sent_packet(std::uint16_t number) const {
        const auto back = static_cast<std::uint16_t>(static_cast<std::uint16_t>(m_number) - number);
        return back < m_unreported.size() ? &m_unreported[m_unreported.size() - 1 - back] : nullptr;
    }

    webrtc::FieldTrialBasedConfig m_trials;
    webrtc::RtcEventLogNull m_log;
    std::unique_ptr<webrtc::NetworkControllerInterface> m_control;
    std::deque<webrtc::SentPacket> m_unreported;
    std::int64_t m_number = 0;
    std::optional<webrtc::Timestamp> m_last_base;
    webrtc::Timestamp m_member_time = webrtc::Timestamp::Zero();
    std::int64_t m_rate = 1'000'000;
    Time m_last_tick;
};

Line::Line(Transport& transport) : m_transport(transport), m_estimate(std::make_unique<Estimate>()) {}
Line::~Line() = default;

void Line::send(std::span<std::uint8_t> packet) {
    write_u16(packet, 12, short_extensions);
    write_u16(packet, 14, 1);
    packet[16] = transport_extension << 4 | 1; // two bytes
    write_u16(packet, 17, ++m_number);
    packet[19] = 0;
    m_estimate->note_sent(packet.size(), Clock::now());
    m_transport.send_media(packet);
}

void Line::take(const ArrivalReport& report, Time now) {
    webrtc::rtcp::CommonHeader header;
    webrtc::rtcp::TransportFeedback parsed(/*include_timestamps=*/true, /*include_lost=*/true);
    if (header.Parse(report.bytes.data(), report.bytes.size()) && parsed.Parse(header))
        m_estimate->take(parsed, now);
}

void Line::tick(Time now) { m_estimate->tick(now); }
std::int64_t Line::rate() const { return m_estimate->rate(); }

} // namespace velmo::forwarding
