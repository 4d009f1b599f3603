#include "server/media/downlink.h"

#include "server/media/big_endian.h"
#include "server/media/description.h"

#include <api/rtc_event_log/rtc_event_log.h>
#include <api/transport/field_trial_based_config.h>
#include <api/transport/goog_cc_factory.h>
#include <deque>
#include <modules/rtp_rtcp/source/rtcp_packet/common_header.h>
#include <modules/rtp_rtcp/source/rtcp_packet/transport_feedback.h>
#include <utility>

namespace velmo::forwarding {

namespace {

constexpr std::uint16_t short_extensions = 0xBEDE;
constexpr std::size_t most_unreported = 5000;
constexpr auto estimate_every = 25ms;
constexpr std::int64_t first_guess = 2'000'000; ///< bits per second
constexpr auto trial_patience = 1s;
/// Below this, there is nothing left to save.
constexpr std::int64_t thinnest_line = 150'000;
/// More than a whole room sends.
constexpr std::int64_t widest_line = 40'000'000;
constexpr auto longest_report_pause = 500ms;
constexpr auto measure_every = 300ms;
/// The share of the line that may be used to send lost packets again.
constexpr double part_for_repeats = 0.25;
/// How long the quickest packet is remembered, to recognise delays; up to twice as long.
constexpr auto way_lasts = 15s;
/// If a participant's clock is further off than this, it has been set in the meantime.
constexpr std::int64_t furthest_clock = 3'000'000; ///< microseconds
/// Packets that wait for less than this aren't being delayed by us.
constexpr auto short_wait = webrtc::TimeDelta::Millis(80);
/// Shares of lost packets: what any network may lose, and what only an overloaded one does.
constexpr double usual_loss = 0.25;
constexpr double heavy_loss = 0.35;
/// While everything gets through, the line probably carries more: this factor, or this many bits per second.
constexpr double more = 1.5;
constexpr std::int64_t little_more = 200'000;
/// How long not to try that after a jam. The time doubles whenever another jam follows.
constexpr auto shortest_caution = 3s, longest_caution = 120s;

/// The library ends the program if a time is before its zero, and a participant's report may refer to days
/// ago, so all times are shifted by a year.
webrtc::Timestamp timestamp(Time time) {
    const auto later = time.time_since_epoch() + std::chrono::years(1);
    return webrtc::Timestamp::Micros(std::chrono::duration_cast<std::chrono::microseconds>(later).count());
}

} // namespace

/// The same estimator that participants use for what they send.
class Downlink::Estimate {
public:
    Estimate() {
        webrtc::NetworkControllerConfig config;
        config.constraints.at_time = timestamp(Clock::now());
        config.constraints.min_data_rate = webrtc::DataRate::BitsPerSec(thinnest_line);
        config.constraints.starting_rate = webrtc::DataRate::BitsPerSec(first_guess);
        config.constraints.max_data_rate = webrtc::DataRate::BitsPerSec(widest_line);
        config.key_value_config = &m_trials;
        config.event_log = &m_log; // It requires one.
        webrtc::GoogCcFactoryConfig how;
        how.feedback_only = true;
        m_control = webrtc::GoogCcNetworkControllerFactory(std::move(how)).Create(config);
        webrtc::NetworkAvailability available;
        available.at_time = config.constraints.at_time;
        available.network_available = true;
        on(m_control->OnNetworkAvailability(available));
        webrtc::StreamsConfig streams;
        streams.at_time = config.constraints.at_time;
        streams.requests_alr_probing = true; // Also try when we could send more than there is.
        on(m_control->OnStreamsConfig(streams));
    }

    void note_sent(std::size_t size, Time now) {
        webrtc::SentPacket sent;
        sent.send_time = timestamp(now);
        sent.size = webrtc::DataSize::Bytes(static_cast<std::int64_t>(size));
        sent.sequence_number = ++m_number;
        if (!m_trials_ahead.empty())
            count_in(sent, now);
        on(m_control->OnSentPacket(sent));
        m_sent += sent.size;
        m_unreported.push_back(sent);
        if (m_unreported.size() > most_unreported)
            m_unreported.pop_front();
    }

    void count_repeated(std::size_t size) { m_repeated += webrtc::DataSize::Bytes(size); }

    void on(const webrtc::rtcp::TransportFeedback& report, Time now) {
        webrtc::TransportPacketsFeedback feedback;
        feedback.feedback_time = timestamp(now);
        // The participant's clock only provides differences. We count in microseconds from when we first
        // heard of it; negative times would make the library end the program.
        const auto present = feedback.feedback_time.us();
        if (m_last_base)
            m_member_time += report.GetBaseDelta(*m_last_base).us();
        if (!m_last_base || std::abs(m_member_time - present) > furthest_clock) {
            m_member_time = present;
            m_shortest_way = m_former_shortest_way = webrtc::TimeDelta::PlusInfinity();
        }
        m_last_base = report.BaseTime();
        m_last_report = now;
        auto arrived = m_member_time;
        for (const auto& packet : report.GetAllPackets()) {
            if (packet.received()) // Lost packets come with an arbitrary time.
                arrived += packet.delta().us();
            if (std::abs(arrived - present) > furthest_clock)
                break;
            const auto* sent = sent_packet(packet.sequence_number());
            if (!sent)
                continue;
            ++m_reported;
            if (!packet.received() && copes())
                continue;
            auto& result = feedback.packet_feedbacks.emplace_back();
            result.sent_packet = *sent;
            if (!packet.received())
                continue;
            result.receive_time = webrtc::Timestamp::Micros(arrived);
            ++m_received;
            m_arrived += sent->size;
            m_way = std::min(m_way, result.receive_time - sent->send_time);
        }
        if (!feedback.packet_feedbacks.empty())
            on(m_control->OnTransportPacketsFeedback(feedback));
    }

    void tick(Time now) {
        if (now - m_last_tick < estimate_every)
            return;
        m_last_tick = now;
        webrtc::ProcessInterval interval;
        interval.at_time = timestamp(now);
        on(m_control->OnProcessInterval(interval));
        if (now - m_last_measured >= measure_every)
            measure(now);
    }

    /// The estimator is cautious, and slow to notice when a line suddenly narrows. The reports themselves
    /// help it.
    std::int64_t rate(Time now) const {
        const bool is_silent = m_last_sent_rate > 0 && now - m_last_report > longest_report_pause;
        if (is_silent)
            return thinnest_line;
        if (m_loss > heavy_loss)
            return std::clamp<std::int64_t>(m_last_arrived_rate * 85 / 100, thinnest_line, m_rate);
        if (!copes())
            return m_rate;
        if (now - m_last_jam < m_caution)
            return std::max(m_rate, m_last_sent_rate);
        return std::max({m_rate, static_cast<std::int64_t>(static_cast<double>(m_last_sent_rate) * more),
                         m_last_sent_rate + little_more});
    }

    std::int64_t repeats_rate() const { return m_last_repeats_rate; }

    void try_out(std::int64_t rate, Time now) {
        webrtc::ProbeClusterConfig order;
        order.id = ++m_own_trials;
        order.at_time = timestamp(now);
        order.target_data_rate = webrtc::DataRate::BitsPerSec(rate);
        order.target_duration = webrtc::TimeDelta::Millis(15);
        order.target_probe_count = 5;
        m_trials_ahead.push_back({order, now});
    }

    std::optional<std::size_t> padding_due(Time now) {
        std::erase_if(m_trials_ahead,
                      [&](const Trial& trial) { return now - trial.ordered > trial_patience; });
        if (m_trials_ahead.empty())
            return std::nullopt;
        const auto& trial = m_trials_ahead.front();
        if (!trial.started)
            return 1;
        const std::chrono::duration<double> passed = std::max(now, *trial.started) - *trial.started;
        const auto due = static_cast<std::size_t>(trial.order.target_data_rate.bps() / 8.0 * passed.count());
        const auto wanted = std::min(due, trial.size());
        if (wanted > trial.bytes)
            return wanted - trial.bytes;
        return trial.bytes >= trial.size() ? 1 : 0; // Large enough, but with too few packets.
    }

private:
    /// Whether what we send gets through. Some networks lose packets at any speed, so sending less wouldn't
    /// help anybody.
    bool copes() const { return m_loss < usual_loss && m_last_wait < short_wait; }

    void measure(Time now) {
        const auto passed = webrtc::TimeDelta::Micros(
            std::chrono::duration_cast<std::chrono::microseconds>(now - m_last_measured).count());
        m_last_measured = now;
        m_last_sent_rate = (std::exchange(m_sent, webrtc::DataSize::Zero()) / passed).bps();
        m_last_arrived_rate = (std::exchange(m_arrived, webrtc::DataSize::Zero()) / passed).bps();
        m_last_repeats_rate = (std::exchange(m_repeated, webrtc::DataSize::Zero()) / passed).bps();
        // Without news, an old loss counts less and less.
        m_loss = (m_loss + (m_reported > 0 ? 1 - static_cast<double>(m_received) / m_reported : 0)) / 2;
        m_reported = m_received = 0;
        measure_wait();
        mark_jam();
    }

    void mark_jam() {
        const auto since = m_last_measured - m_last_jam;
        if (copes()) {
            if (since > 4 * m_caution)
                m_caution = shortest_caution;
            return;
        }
        if (since > shortest_caution)
            m_caution = std::min<Time::duration>(2 * m_caution, longest_caution);
        m_last_jam = m_last_measured;
    }

    /// Uses the quickest packet: in a jam, all of them are delayed, but on a busy machine only some.
    void measure_wait() {
        const auto way = std::exchange(m_way, webrtc::TimeDelta::PlusInfinity());
        m_shortest_way = std::min(m_shortest_way, way);
        m_last_wait = way.IsFinite() ? way - std::min(m_shortest_way, m_former_shortest_way)
                                     : webrtc::TimeDelta::Zero();
        // Clocks drift, and paths change.
        if (m_last_measured - m_way_since >= way_lasts) {
            m_way_since = m_last_measured;
            m_former_shortest_way = std::exchange(m_shortest_way, webrtc::TimeDelta::PlusInfinity());
        }
    }

    struct Trial {
        webrtc::ProbeClusterConfig order;
        Time ordered;
        std::optional<Time> started{};
        std::size_t bytes = 0;
        int packets = 0;

        /// In bytes.
        std::size_t size() const {
            return static_cast<std::size_t>((order.target_data_rate * order.target_duration).bytes());
        }
    };

    /// The estimator must know which packets belong to its probe.
    void count_in(webrtc::SentPacket& sent, Time now) {
        auto& trial = m_trials_ahead.front();
        if (!trial.started)
            trial.started = now;
        sent.pacing_info = webrtc::PacedPacketInfo(trial.order.id, trial.order.target_probe_count,
                                                   static_cast<int>(trial.size()));
        sent.pacing_info.send_bitrate_bps = static_cast<int>(trial.order.target_data_rate.bps());
        trial.bytes += static_cast<std::size_t>(sent.size.bytes());
        if (++trial.packets >= trial.order.target_probe_count && trial.bytes >= trial.size())
            m_trials_ahead.pop_front();
    }

    void on(const webrtc::NetworkControlUpdate& update) {
        if (update.target_rate)
            m_rate = update.target_rate->target_rate.bps();
        for (const auto& order : update.probe_cluster_configs)
            m_trials_ahead.push_back({order, Clock::now()});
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
    std::int64_t m_member_time = 0;
    std::int64_t m_rate = first_guess;
    std::deque<Trial> m_trials_ahead;
    int m_own_trials = 1'000'000; ///< the estimator gives its own small numbers
    Time m_last_tick;
    Time m_last_report = Clock::now();

    // Since the last measurement, and its result.
    Time m_last_measured = Clock::now();
    webrtc::DataSize m_sent = webrtc::DataSize::Zero();
    webrtc::DataSize m_arrived = webrtc::DataSize::Zero();
    int m_reported = 0;
    int m_received = 0;
    webrtc::DataSize m_repeated = webrtc::DataSize::Zero();
    webrtc::TimeDelta m_way = webrtc::TimeDelta::PlusInfinity(); ///< that of the quickest packet
    std::int64_t m_last_sent_rate = 0;
    std::int64_t m_last_arrived_rate = 0;
    std::int64_t m_last_repeats_rate = 0;
    double m_loss = 0;
    webrtc::TimeDelta m_last_wait = webrtc::TimeDelta::Zero();

    Time m_last_jam;
    Time::duration m_caution = shortest_caution;

    webrtc::TimeDelta m_shortest_way = webrtc::TimeDelta::PlusInfinity();
    webrtc::TimeDelta m_former_shortest_way = webrtc::TimeDelta::PlusInfinity();
    Time m_way_since = Clock::now();
};

Downlink::Downlink(Transport& transport)
    : m_transport(transport), m_estimate(std::make_unique<Estimate>()), m_repeats(first_guess / 8.0) {}
Downlink::~Downlink() = default;

void Downlink::send(std::span<std::uint8_t> packet) {
    write_u16(packet, 12, short_extensions);
    write_u16(packet, 14, 1);
    packet[16] = transport_extension << 4 | 1; // two bytes
    write_u16(packet, 17, ++m_number);
    packet[19] = 0;
    m_estimate->note_sent(packet.size(), Clock::now());
    m_transport.send_media(packet);
}

bool Downlink::may_repeat(std::size_t size) {
    const auto now = Clock::now();
    m_repeats.change(static_cast<double>(m_estimate->rate(now)) / 8 * part_for_repeats);
    if (!m_repeats.spend(static_cast<double>(size), now))
        return false;
    m_estimate->count_repeated(size);
    return true;
}

void Downlink::on(const ArrivalReport& report, Time now) {
    webrtc::rtcp::CommonHeader header;
    webrtc::rtcp::TransportFeedback parsed(/*include_timestamps=*/true, /*include_lost=*/true);
    if (header.Parse(report.bytes.data(), report.bytes.size()) && parsed.Parse(header))
        m_estimate->on(parsed, now);
}

std::optional<std::size_t> Downlink::padding_due(Time now) { return m_estimate->padding_due(now); }
void Downlink::try_out(std::int64_t rate, Time now) { m_estimate->try_out(rate, now); }
void Downlink::tick(Time now) { m_estimate->tick(now); }
std::int64_t Downlink::rate(Time now) const { return m_estimate->rate(now) - m_estimate->repeats_rate(); }

} // namespace velmo::forwarding
