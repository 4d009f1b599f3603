/*
 * Keeps the books for one incoming RTP stream. add() files each packet by sequence number in a
 * ring of payloads and updates a list of gaps; from these come the repeat requests, the packets
 * for those who missed some, and the figures for receiver reports. Sequence numbers are extended
 * to 32 bits so that they can be counted across wraparounds.
 */
#include "server/media/packet_stream.h"

#include <utility>

namespace velmo::forwarding {

namespace {

/// Everything since then is sent at once, so it mustn't be too much.
constexpr auto recent = 500ms;
constexpr int longest_gap = 100; ///< a longer gap isn't a loss, but a pause or a restart
constexpr std::size_t most_missing = 300;
constexpr int most_asked = 10;
constexpr auto ask_again_after = 40ms;

} // namespace

void Stream::add(const RtpPacket& packet, const Vp8Header& header, Time now) {
    if (m_packets == 0)
        m_first = m_highest = 65'536 + packet.sequence;
    // The signed difference survives a wraparound: after 65535, packet 2 is 3 ahead, so 0 and 1
    // are noted as missing and m_highest grows by 3.
    const auto ahead = static_cast<std::int16_t>(packet.sequence - static_cast<std::uint16_t>(m_highest));
    if (ahead > 0) {
        if (ahead <= longest_gap)
            add_gap(static_cast<std::uint16_t>(m_highest + 1), static_cast<std::uint16_t>(ahead - 1), now);
        m_highest += static_cast<std::uint32_t>(ahead);
    } else {
        m_missing.erase(packet.sequence);
    }
    ++m_packets;
    m_last_packet = now;
    m_bytes += static_cast<std::int64_t>(packet.payload.size());
    if (header.key_frame_width) {
        m_width = header.key_frame_width;
        m_key_frame = packet.sequence;
        m_key_frame_at = now;
    }
    auto& kept = m_kept[packet.sequence % m_kept.size()];
    kept.sequence = packet.sequence;
    kept.marker = packet.marker;
    kept.timestamp = packet.timestamp;
    kept.payload.assign(packet.payload.begin(), packet.payload.end());
}

void Stream::add_gap(std::uint16_t from, std::uint16_t count, Time now) {
    // The entries are backdated so that missing() asks for them at its next call.
    for (std::uint16_t i = 0; i < count && m_missing.size() < most_missing; ++i)
        m_missing.emplace(static_cast<std::uint16_t>(from + i), Missing{0, now - ask_again_after});
}

const Stream::Kept* Stream::kept(std::uint16_t sequence) const {
    const auto& kept = m_kept[sequence % m_kept.size()];
    // The slot may hold a packet from another round of the ring, and an unused one has sequence 0
    // but no payload.
    return kept.sequence == sequence && !kept.payload.empty() ? &kept : nullptr;
}

std::optional<std::uint16_t> Stream::recent_key_frame(Time now) const {
    const auto since = static_cast<std::uint16_t>(newest() - m_key_frame);
    const bool is_there = m_width > 0 && now - m_key_frame_at < recent && since < m_kept.size();
    return is_there && kept(m_key_frame) ? std::optional(m_key_frame) : std::nullopt;
}

RepeatRequest Stream::missing(Time now) {
    RepeatRequest request{m_ssrc};
    for (auto& [sequence, missing] : m_missing)
        if (now - missing.last_asked >= ask_again_after) {
            request.sequences.push_back(sequence);
            missing = {missing.asked + 1, now};
        }
    // After the tenth request, at least 360 ms after the first, a number is given up.
    std::erase_if(m_missing, [](const auto& entry) { return entry.second.asked >= most_asked; });
    return request;
}

void Stream::on(const SenderReport& report, Time now) {
    // These are the middle 32 bits of the 64-bit time, as RTCP echoes them. The time since then is
    // in units of 1/65536 s, so half a second is 32768.
    m_sender_report = static_cast<std::uint32_t>(report.wall_clock >> 16);
    m_sender_report_at = now;
}

std::optional<ReceiverReport> Stream::report(Time now) const {
    if (m_packets == 0)
        return std::nullopt;
    // Duplicates count as received, so there can be more packets than expected; the loss is then 0
    // instead of wrapping around.
    const auto expected = m_highest - m_first + 1;
    ReceiverReport report{
        .ssrc = m_ssrc, .lost = expected > m_packets ? expected - m_packets : 0, .highest = m_highest};
    if (m_sender_report) {
        const std::chrono::duration<double> passed = now - m_sender_report_at;
        report.last_sender_report = m_sender_report;
        report.since_then = static_cast<std::uint32_t>(passed.count() * 65'536);
    }
    return report;
}

void Stream::measure() { m_rate = std::exchange(m_bytes, 0) * 8; }

} // namespace velmo::forwarding
