#include "server/media/relay.h"

#include "core/secret.h"
#include "server/media/big_endian.h"
#include "server/media/description.h"

#include <algorithm>

namespace velmo::forwarding {

namespace {

constexpr std::size_t runs_kept = 16;
constexpr std::uint16_t numbers_kept = 8000;
/// How long packets from before a switch can still arrive.
constexpr std::uint32_t young_run = 1000;

bool is_before(std::uint16_t sequence, std::uint16_t other) {
    return static_cast<std::int16_t>(sequence - other) < 0;
}

std::uint16_t picture_of(const Vp8Header& header, ByteView payload) {
    if (!header.picture_at)
        return 0;
    return header.long_picture ? read_u16(payload, header.picture_at) & 0x7FFF : payload[header.picture_at];
}

void shift_pictures(std::span<std::uint8_t> payload, std::uint16_t picture_shift, std::uint8_t base_shift) {
    const auto header = Vp8Header::read(payload);
    const auto picture = static_cast<std::uint16_t>(picture_of(header, payload) + picture_shift);
    if (header.long_picture)
        write_u16(payload, header.picture_at, picture | 0x8000);
    else if (header.picture_at)
        payload[header.picture_at] = picture & 0x7F;
    if (header.base_at)
        payload[header.base_at] += base_shift;
}

} // namespace

Relay::Relay(PublishedTrack& track, Outlet& outlet)
    : m_track(track), m_outlet(outlet), m_ssrc(read_u32(random_bytes<4>(), 0)) {
    track.relays.push_back(this);
}
Relay::~Relay() { std::erase(m_track.relays, this); }

void Relay::aim_at(std::optional<std::size_t> stream, bool at_once) {
    m_stopped |= !stream || (at_once && !carries(*stream));
    m_aim = stream;
}

bool Relay::carries(std::size_t stream) const {
    return !m_stopped && !m_runs.empty() && m_runs.back().stream == stream;
}

std::optional<std::size_t> Relay::awaited_key_frame() const {
    if (!m_started || !m_aim || !m_track.is_video() || (carries(*m_aim) && !m_needs_key_frame))
        return std::nullopt;
    return m_aim;
}

void Relay::begin(Time now) {
    if (!awaited_key_frame() || !m_runs.empty())
        return;
    const auto aim = *m_aim;
    const auto& stream = m_track.streams[aim];
    const auto first = stream.recent_key_frame(now);
    if (!first)
        return;
    const auto end = static_cast<std::uint16_t>(stream.newest() + 1);
    for (auto sequence = *first; sequence != end; ++sequence)
        if (const auto* kept = stream.kept(sequence))
            pass(aim,
                 {.marker = kept->marker,
                  .sequence = sequence,
                  .timestamp = kept->timestamp,
                  .payload = kept->payload},
                 Vp8Header::read(kept->payload), now);
}

void Relay::pass(std::size_t stream, const RtpPacket& packet, const Vp8Header& header, Time now) {
    if (!m_started)
        return;
    const bool can_begin = !m_track.is_video() || header.key_frame_width;
    if (!carries(stream)) {
        if (m_aim != stream || !can_begin)
            return;
        begin_run(stream, packet, header, now);
    }
    auto& run = m_runs.back();
    const auto sequence = static_cast<std::uint16_t>(packet.sequence + run.sequence_shift);
    if (run.packets++ < young_run && is_before(sequence, run.first))
        return pass_late(stream, packet);
    if (can_begin)
        m_needs_key_frame = false;
    if (static_cast<std::int16_t>(sequence - m_sequence) > 0) {
        m_sequence = sequence;
        forget_beginning(run);
        m_picture_is_whole = packet.marker;
        m_timestamp = packet.timestamp + run.time_shift;
        m_sent_at = now;
        if (header.picture_at)
            m_picture = static_cast<std::uint16_t>(picture_of(header, packet.payload) + run.picture_shift);
        if (header.base_at)
            m_base = static_cast<std::uint8_t>(packet.payload[header.base_at] + run.base_shift);
    }
    if (const auto* kept = m_track.streams[stream].kept(packet.sequence))
        send(run, *kept);
    else
        send(run, {packet.sequence, packet.marker, packet.timestamp});
}

/// Sequence numbers wrap around: a packet half a cycle away can't be distinguished from one that is still to
/// come.
void Relay::forget_beginning(Run& run) {
    if (static_cast<std::uint16_t>(m_sequence - run.first) < 2 * numbers_kept)
        return;
    run.first = static_cast<std::uint16_t>(m_sequence - numbers_kept);
    run.padding = 0;
    m_runs.erase(m_runs.begin(), m_runs.end() - 1);
}

/// Forwards a late packet from before the current run.
void Relay::pass_late(std::size_t stream, const RtpPacket& packet) {
    const auto* kept = m_track.streams[stream].kept(packet.sequence);
    for (std::size_t i = m_runs.size() - 1; kept && i > 0; --i) {
        const auto &run = m_runs[i - 1], &next = m_runs[i];
        const auto sequence = static_cast<std::uint16_t>(packet.sequence + run.sequence_shift);
        const auto end = static_cast<std::uint16_t>(next.first - next.padding);
        if (run.stream == stream && !is_before(sequence, run.first) && is_before(sequence, end))
            return send(run, *kept);
    }
}

/// Continues where the previous run stopped.
void Relay::begin_run(std::size_t stream, const RtpPacket& packet, const Vp8Header& header, Time now) {
    Run run{.stream = stream, .first = static_cast<std::uint16_t>(m_sequence + 1)};
    run.sequence_shift = static_cast<std::uint16_t>(run.first - packet.sequence);
    if (!m_runs.empty()) {
        const int ticks_per_ms = m_track.is_video() ? 90 : 48;
        const auto passed = std::chrono::duration_cast<std::chrono::milliseconds>(now - m_sent_at).count();
        run.time_shift = m_timestamp +
                         static_cast<std::uint32_t>(std::max<std::int64_t>(passed, 1) * ticks_per_ms) -
                         packet.timestamp;
        run.picture_shift = static_cast<std::uint16_t>(m_picture + 1 - picture_of(header, packet.payload));
        if (header.base_at)
            run.base_shift = static_cast<std::uint8_t>(m_base + 1 - packet.payload[header.base_at]);
    }
    m_runs.push_back(run);
    if (m_runs.size() > runs_kept)
        m_runs.pop_front();
    m_stopped = false;
}

void Relay::send(const Run& run, const Stream::Kept& packet) {
    const std::size_t header_size = Outlet::header_size;
    ByteArray<1500> bytes;
    if (header_size + packet.payload.size() > bytes.size())
        return;
    const auto whole = std::span(bytes).first(header_size + packet.payload.size());
    const int codec = m_track.is_video() ? vp8_number : opus_number;
    whole[0] = 0x90; // with extensions
    whole[1] = static_cast<std::uint8_t>((packet.marker ? 0x80 : 0) | codec);
    write_u16(whole, 2, static_cast<std::uint16_t>(packet.sequence + run.sequence_shift));
    write_u32(whole, 4, packet.timestamp + run.time_shift);
    write_u32(whole, 8, m_ssrc);
    std::ranges::copy(packet.payload, whole.begin() + header_size);
    if (m_track.is_video())
        shift_pictures(whole.subspan(header_size), run.picture_shift, run.base_shift);
    m_outlet.send(whole);
}

void Relay::pass(std::size_t stream, const SenderReport& report) {
    if (!carries(stream))
        return;
    auto ours = report;
    ours.ssrc = m_ssrc;
    ours.timestamp += m_runs.back().time_shift;
    m_outlet.send_control(ours.write());
}

void Relay::repeat(const RepeatRequest& request) {
    for (const auto sequence : request.sequences)
        repeat(sequence);
}

void Relay::repeat(std::uint16_t sequence) {
    const auto has_it = [&](const Run& run) { return static_cast<std::int16_t>(sequence - run.first) >= 0; };
    const auto run = std::find_if(m_runs.rbegin(), m_runs.rend(), has_it);
    if (run == m_runs.rend())
        return;
    if (run != m_runs.rbegin()) {
        const auto& next = *std::prev(run);
        const auto back = static_cast<std::uint16_t>(next.first - sequence);
        if (back > 0 && back <= next.padding && m_outlet.may_repeat(Outlet::header_size))
            return send(next, {.sequence = static_cast<std::uint16_t>(sequence - next.sequence_shift),
                               .timestamp = m_timestamp - next.time_shift});
    }
    const auto original = static_cast<std::uint16_t>(sequence - run->sequence_shift);
    const auto* kept = m_track.streams[run->stream].kept(original);
    if (kept && m_outlet.may_repeat(Outlet::header_size + kept->payload.size()))
        send(*run, *kept);
}

std::size_t Relay::pad() {
    constexpr std::uint8_t filling = 224;
    if (m_runs.empty() || (!m_stopped && !m_picture_is_whole) || !m_track.is_video())
        return 0;
    // Everything after it is numbered one higher, and must be distinguished from what came before.
    if (m_runs.back().packets > 0) {
        auto run = m_runs.back();
        run.first = static_cast<std::uint16_t>(m_sequence + 1);
        run.packets = run.padding = 0;
        m_runs.push_back(run);
        if (m_runs.size() > runs_kept)
            m_runs.pop_front();
    }
    auto& run = m_runs.back();
    ++run.first;
    ++run.padding;
    ++run.sequence_shift;

    ByteArray<Outlet::header_size + filling> packet{};
    packet[0] = 0xB0; // with extensions and padding
    packet[1] = vp8_number;
    write_u16(packet, 2, ++m_sequence);
    write_u32(packet, 4, m_timestamp);
    write_u32(packet, 8, m_ssrc);
    packet.back() = filling;
    m_outlet.send(packet);
    return packet.size();
}

} // namespace velmo::forwarding
