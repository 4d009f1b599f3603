#include "server/media/arrivals.h"

#include <modules/rtp_rtcp/source/rtcp_packet/transport_feedback.h>

namespace velmo::forwarding {

namespace {

constexpr std::size_t most_noted = 5000;
constexpr std::int64_t longest_gap = 1000; ///< the longest run of lost packets that is worth reporting

webrtc::Timestamp timestamp(Time time) {
    return webrtc::Timestamp::Micros(
        std::chrono::duration_cast<std::chrono::microseconds>(time.time_since_epoch()).count());
}

} // namespace

void Arrivals::add(std::uint16_t number, Time arrived) {
    if (m_highest < 0)
        m_highest = 65'536 + number;
    const auto round = m_highest + static_cast<std::int16_t>(number - static_cast<std::uint16_t>(m_highest));
    m_highest = std::max(m_highest, round);
    if (round >= m_next && m_new.size() < most_noted)
        m_new.emplace(round, arrived);
}

std::optional<Bytes> Arrivals::report(std::uint32_t ssrc) {
    if (m_new.empty())
        return std::nullopt;
    const auto first = m_new.begin()->first;
    const auto base = m_next >= 0 && first - m_next < longest_gap ? m_next : first;
    webrtc::rtcp::TransportFeedback feedback;
    feedback.SetMediaSsrc(ssrc);
    feedback.SetFeedbackSequenceNumber(m_reports++);
    feedback.SetBase(static_cast<std::uint16_t>(base), timestamp(m_new.begin()->second));
    auto next = m_new.begin();
    while (next != m_new.end() &&
           feedback.AddReceivedPacket(static_cast<std::uint16_t>(next->first), timestamp(next->second)))
        m_next = (next++)->first + 1;
    if (next == m_new.begin()) // It doesn't even fit alone.
        m_next = (next++)->first + 1;
    m_new.erase(m_new.begin(), next);
    const auto packet = feedback.Build();
    return Bytes(packet.data(), packet.data() + packet.size());
}

} // namespace velmo::forwarding
