#include "server/media/rtp.h"

#include "server/media/big_endian.h"

namespace velmo::forwarding {

namespace {

constexpr std::size_t fixed_header = 12;
constexpr std::uint16_t short_extensions = 0xBEDE; ///< their number and size share one byte (RFC 8285)

void set_extension(RtpPacket& packet, const ExtensionNumbers& numbers, int number, ByteView value) {
    if (number == 0 || value.empty())
        return;
    if (number == numbers.mid)
        packet.mid = text_of(value);
    else if (number == numbers.rid)
        packet.rid = text_of(value);
    else if (number == numbers.level)
        packet.level = value[0] & 0x7F;
    else if (number == numbers.transport && value.size() >= 2)
        packet.transport = read_u16(value, 0);
}

/// Returns false if they exceed their block.
bool take_extensions(RtpPacket& packet, const ExtensionNumbers& numbers, std::uint16_t profile,
                     ByteView block) {
    const bool is_short = profile == short_extensions;
    while (!block.empty()) {
        if (block[0] == 0) { // padding
            block = block.subspan(1);
            continue;
        }
        if (!is_short && block.size() < 2)
            return false;
        const int number = is_short ? block[0] >> 4 : block[0];
        const std::size_t size = is_short ? (block[0] & 15) + 1 : block[1];
        block = block.subspan(is_short ? 1 : 2);
        if (size > block.size())
            return false;
        set_extension(packet, numbers, number, block.first(size));
        block = block.subspan(size);
    }
    return true;
}

std::size_t end_of_sources(ByteView packet) { return fixed_header + std::size_t{4} * (packet[0] & 15); }
bool has_extensions(ByteView packet) { return packet[0] & 0x10; }

} // namespace

std::optional<std::size_t> payload_start(ByteView packet) {
    if (packet.size() < fixed_header || packet[0] >> 6 != 2)
        return std::nullopt;
    auto start = end_of_sources(packet);
    if (has_extensions(packet)) {
        if (start + 4 > packet.size())
            return std::nullopt;
        start += 4 + std::size_t{4} * read_u16(packet, start + 2);
    }
    return start <= packet.size() ? std::optional(start) : std::nullopt;
}

std::optional<RtpPacket> RtpPacket::read(ByteView bytes, const ExtensionNumbers& numbers) {
    const auto start = payload_start(bytes);
    if (!start)
        return std::nullopt;
    RtpPacket packet;
    packet.marker = bytes[1] & 0x80;
    packet.sequence = read_u16(bytes, 2);
    packet.timestamp = read_u32(bytes, 4);
    packet.ssrc = read_u32(bytes, 8);
    const auto extensions = end_of_sources(bytes) + 4;
    if (has_extensions(bytes) && !take_extensions(packet, numbers, read_u16(bytes, extensions - 4),
                                                  bytes.subspan(extensions, *start - extensions)))
        return std::nullopt;
    const std::size_t padding = bytes[0] & 0x20 ? bytes.back() : 0;
    if (*start + padding > bytes.size())
        return std::nullopt;
    packet.payload = bytes.subspan(*start, bytes.size() - *start - padding);
    return packet;
}

Vp8Header Vp8Header::read(ByteView payload) {
    enum : std::uint8_t { Extended = 0x80, Start = 0x10, Partition = 0x07 };
    enum : std::uint8_t { HasPicture = 0x80, HasBase = 0x40, HasLayerOrKey = 0x30 };
    Vp8Header header;
    if (payload.empty())
        return header;
    std::size_t at = 1;
    if (payload[0] & Extended && payload.size() > 4) {
        const auto flags = payload[at++];
        if (flags & HasPicture) {
            header.picture_at = at;
            header.long_picture = payload[at] & 0x80;
            at += header.long_picture ? 2 : 1;
        }
        if (flags & HasBase)
            header.base_at = at++;
        if (flags & HasLayerOrKey)
            ++at;
    }
    const bool starts_frame = payload[0] & Start && !(payload[0] & Partition);
    // A key frame has its lowest bit cleared, and states its size after a fixed start code.
    if (starts_frame && at + 10 <= payload.size() && !(payload[at] & 1))
        header.key_frame_width = (payload[at + 6] | payload[at + 7] << 8) & 0x3FFF;
    return header;
}

} // namespace velmo::forwarding
