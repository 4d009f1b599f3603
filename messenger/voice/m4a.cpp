#include "messenger/voice/m4a.h"

#include <algorithm>
#include <concepts>
#include <initializer_list>
#include <string_view>

/// The boxes are defined in ISO/IEC 14496-12, and the descriptors in "esds" in 14496-1.
namespace velmo {
namespace {

constexpr std::uint32_t rate = 48'000;
constexpr std::uint32_t samples_in_frame = 1024;
constexpr std::uint32_t bit_rate = 96'000;

/// Numbers in a box are stored with the highest byte first.
template <std::unsigned_integral Number> Bytes number(Number value) {
    Bytes bytes;
    for (int shift = 8 * (sizeof value - 1); shift >= 0; shift -= 8)
        bytes.push_back(static_cast<std::uint8_t>(value >> shift));
    return bytes;
}
Bytes byte(std::uint8_t value) { return {value}; }
Bytes u16(std::uint16_t value) { return number(value); }
Bytes u32(std::uint32_t value) { return number(value); }
Bytes zeros(std::size_t count) { return Bytes(count); }
Bytes characters(std::string_view text) { return {text.begin(), text.end()}; }

Bytes join(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const Bytes& part : parts)
        all.insert(all.end(), part.begin(), part.end());
    return all;
}

Bytes box(std::string_view type, std::initializer_list<Bytes> content) {
    const Bytes inside = join(content);
    return join({u32(static_cast<std::uint32_t>(8 + inside.size())), characters(type), inside});
}

/// A box with a version, which is 0, and flags.
Bytes full_box(std::string_view type, std::uint32_t flags, std::initializer_list<Bytes> content) {
    return box(type, {u32(flags), join(content)});
}

Bytes descriptor(std::uint8_t tag, std::initializer_list<Bytes> content) {
    const Bytes inside = join(content);
    const auto length = static_cast<std::uint32_t>(inside.size());
    const auto seven_bits = [length](int shift) { return static_cast<std::uint8_t>(length >> shift & 0x7F); };
    return join({{tag, std::uint8_t(0x80 | seven_bits(21)), std::uint8_t(0x80 | seven_bits(14)),
                  std::uint8_t(0x80 | seven_bits(7)), seven_bits(0)},
                 inside});
}

Bytes unity_matrix() { return join({u32(0x10000), zeros(12), u32(0x10000), zeros(12), u32(0x40000000)}); }

Bytes stream_descriptor(std::uint32_t longest_frame) {
    const Bytes buffer_size = u32(std::max(longest_frame, 1U));
    const Bytes configuration =
        descriptor(4, {byte(0x40), // AAC
                       byte(0x15), // an audio stream
                       Bytes(buffer_size.begin() + 1, buffer_size.end()), u32(bit_rate), u32(bit_rate),
                       // AAC LC, 48,000 samples per second, one channel
                       descriptor(5, {{0x11, 0x88}})});
    return descriptor(3, {u16(1), byte(0), configuration, descriptor(6, {byte(2)})});
}

Bytes sample_description(std::uint32_t longest_frame) {
    return full_box(
        "stsd", 0,
        {u32(1), box("mp4a", {zeros(6), u16(1), zeros(8), u16(1), u16(16), zeros(4), u32(rate << 16),
                              full_box("esds", 0, {stream_descriptor(longest_frame)})})});
}

/// The positions of the frames, which follow each other from the given place in the file.
Bytes sample_table(std::span<const Bytes> frames, std::uint32_t first_frame) {
    const auto count = static_cast<std::uint32_t>(frames.size());
    Bytes sizes;
    std::uint32_t longest = 0;
    for (const Bytes& frame : frames) {
        const auto size = static_cast<std::uint32_t>(frame.size());
        std::ranges::copy(u32(size), std::back_inserter(sizes));
        longest = std::max(longest, size);
    }
    return box("stbl",
               {sample_description(longest), full_box("stts", 0, {u32(1), u32(count), u32(samples_in_frame)}),
                full_box("stsc", 0, {u32(1), u32(1), u32(count), u32(1)}),
                full_box("stsz", 0, {u32(0), u32(count), sizes}),
                full_box("stco", 0, {u32(1), u32(first_frame)})});
}

Bytes movie(std::span<const Bytes> frames, std::uint32_t first_frame) {
    const auto duration = u32(static_cast<std::uint32_t>(frames.size()) * samples_in_frame);
    const auto header = full_box("mvhd", 0,
                                 {zeros(8), u32(rate), duration, u32(0x10000), u16(0x100), zeros(10),
                                  unity_matrix(), zeros(24), u32(2)});
    constexpr std::uint32_t is_used = 7;
    const auto track_header = full_box(
        "tkhd", is_used,
        {zeros(8), u32(1), zeros(4), duration, zeros(12), u16(0x100), zeros(2), unity_matrix(), zeros(8)});
    const auto media_header = full_box("mdhd", 0, {zeros(8), u32(rate), duration, u16(0x55C4), zeros(2)});
    const auto handler =
        full_box("hdlr", 0, {zeros(4), characters("soun"), zeros(12), characters("SoundHandler"), byte(0)});
    constexpr std::uint32_t in_this_file = 1;
    const auto place = box("dinf", {full_box("dref", 0, {u32(1), full_box("url ", in_this_file, {})})});
    const auto media =
        box("minf", {full_box("smhd", 0, {zeros(4)}), place, sample_table(frames, first_frame)});
    return box("moov", {header, box("trak", {track_header, box("mdia", {media_header, handler, media})})});
}

} // namespace

Bytes write_m4a(std::span<const Bytes> frames) {
    constexpr std::uint32_t box_header = 8;
    const auto type = box("ftyp", {characters("M4A "), u32(0), characters("M4A mp42isom")});
    // The header contains the position of the first frame, which follows the header. Its length doesn't
    // depend on that number.
    const auto before = static_cast<std::uint32_t>(type.size() + movie(frames, 0).size()) + box_header;
    Bytes content;
    for (const Bytes& frame : frames)
        content.insert(content.end(), frame.begin(), frame.end());
    return join({type, movie(frames, before), box("mdat", {std::move(content)})});
}

} // namespace velmo
