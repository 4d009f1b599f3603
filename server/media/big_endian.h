#pragma once
#include "core/bytes.h"

/// Numbers in network byte order, as used in all packets of calls. The caller must have checked the size.
namespace velmo::forwarding {

inline std::uint16_t read_u16(ByteView bytes, std::size_t at) {
    return static_cast<std::uint16_t>(bytes[at] << 8 | bytes[at + 1]);
}
inline std::uint32_t read_u32(ByteView bytes, std::size_t at) {
    return std::uint32_t{read_u16(bytes, at)} << 16 | read_u16(bytes, at + 2);
}
inline void write_u16(std::span<std::uint8_t> bytes, std::size_t at, std::uint16_t value) {
    bytes[at] = static_cast<std::uint8_t>(value >> 8);
    bytes[at + 1] = static_cast<std::uint8_t>(value);
}
inline void write_u32(std::span<std::uint8_t> bytes, std::size_t at, std::uint32_t value) {
    write_u16(bytes, at, static_cast<std::uint16_t>(value >> 16));
    write_u16(bytes, at + 2, static_cast<std::uint16_t>(value));
}
inline void append_u16(Bytes& out, std::uint16_t value) {
    out.resize(out.size() + 2);
    write_u16(out, out.size() - 2, value);
}
inline void append_u32(Bytes& out, std::uint32_t value) {
    out.resize(out.size() + 4);
    write_u32(out, out.size() - 4, value);
}

} // namespace velmo::forwarding
