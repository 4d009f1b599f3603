#include "server/media/rtcp.h"

#include "server/media/big_endian.h"

#include <algorithm>
#include <optional>

namespace velmo::forwarding {

namespace {

enum Type : std::uint8_t { Sender = 200, Receiver = 201, TransportFeedback = 205, MediaFeedback = 206 };
enum TransportFormat : std::uint8_t { Repeat = 1, Arrivals = 15 };
enum MediaFormat : std::uint8_t { KeyFrame = 1, FullFrame = 4 };
constexpr std::uint32_t own_ssrc = 1; ///< a server doesn't send anything of its own that would need one

Bytes begin(std::uint8_t count_or_format, Type type) {
    return {static_cast<std::uint8_t>(0x80 | count_or_format), type, 0, 0};
}
/// The size is given in words, not counting the first.
Bytes finish(Bytes message) {
    write_u16(message, 2, static_cast<std::uint16_t>(message.size() / 4 - 1));
    return message;
}

SenderReport read_sender_report(ByteView bytes) {
    return {.ssrc = read_u32(bytes, 4),
            .wall_clock = std::uint64_t{read_u32(bytes, 8)} << 32 | read_u32(bytes, 12),
            .timestamp = read_u32(bytes, 16),
            .packets = read_u32(bytes, 20),
            .bytes = read_u32(bytes, 24)};
}

/// Pairs of a sequence number and a bit mask for the 16 that follow it.
RepeatRequest read_repeat_request(ByteView bytes) {
    RepeatRequest request{read_u32(bytes, 8)};
    for (std::size_t at = 12; at + 4 <= bytes.size(); at += 4) {
        const auto first = read_u16(bytes, at), others = read_u16(bytes, at + 2);
        request.sequences.push_back(first);
        for (int bit = 0; bit < 16; ++bit)
            if (others >> bit & 1)
                request.sequences.push_back(static_cast<std::uint16_t>(first + bit + 1));
    }
    return request;
}

std::optional<ControlMessage> read_message(std::uint8_t format, std::uint8_t type, ByteView bytes) {
    if (type == Sender && bytes.size() >= 28)
        return read_sender_report(bytes);
    if (bytes.size() < 12)
        return std::nullopt;
    if (type == MediaFeedback && format == KeyFrame)
        return KeyFrameRequest{read_u32(bytes, 8)};
    if (type == MediaFeedback && format == FullFrame && bytes.size() >= 20)
        return KeyFrameRequest{read_u32(bytes, 12)};
    if (type == TransportFeedback && format == Repeat)
        return read_repeat_request(bytes);
    if (type == TransportFeedback && format == Arrivals)
        return ArrivalReport{bytes};
    return std::nullopt;
}

} // namespace

std::vector<ControlMessage> read_control(ByteView packet) {
    std::vector<ControlMessage> messages;
    while (packet.size() >= 8) {
        const auto size = std::size_t{4} * (read_u16(packet, 2) + 1);
        if (size > packet.size())
            break;
        if (auto message = read_message(packet[0] & 31, packet[1], packet.first(size)))
            messages.push_back(std::move(*message));
        packet = packet.subspan(size);
    }
    return messages;
}

Bytes SenderReport::write() const {
    auto message = begin(0, Sender);
    append_u32(message, ssrc);
    append_u32(message, static_cast<std::uint32_t>(wall_clock >> 32));
    append_u32(message, static_cast<std::uint32_t>(wall_clock));
    append_u32(message, timestamp);
    append_u32(message, packets);
    append_u32(message, bytes);
    return finish(std::move(message));
}

Bytes ReceiverReport::write() const {
    auto message = begin(1, Receiver);
    append_u32(message, own_ssrc);
    append_u32(message, ssrc);
    append_u32(message, std::min(lost, 0x7FFFFFU));
    append_u32(message, highest);
    append_u32(message, 0); // jitter
    append_u32(message, last_sender_report);
    append_u32(message, since_then);
    return finish(std::move(message));
}

Bytes KeyFrameRequest::write() const {
    auto message = begin(KeyFrame, MediaFeedback);
    append_u32(message, own_ssrc);
    append_u32(message, ssrc);
    return finish(std::move(message));
}

Bytes RepeatRequest::write() const {
    auto message = begin(Repeat, TransportFeedback);
    append_u32(message, own_ssrc);
    append_u32(message, ssrc);
    for (std::size_t i = 0; i < sequences.size();) {
        const auto first = sequences[i];
        std::uint16_t others = 0;
        for (++i; i < sequences.size(); ++i) {
            const auto ahead = static_cast<std::uint16_t>(sequences[i] - first);
            if (ahead == 0 || ahead > 16)
                break;
            others |= static_cast<std::uint16_t>(1 << (ahead - 1));
        }
        append_u16(message, first);
        append_u16(message, others);
    }
    return finish(std::move(message));
}

} // namespace velmo::forwarding
