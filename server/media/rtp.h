#pragma once
#include "core/bytes.h"

#include <optional>
#include <string_view>

namespace velmo::forwarding {

/// The numbers that a participant assigned to the header extensions used here; 0: it doesn't send that one.
struct ExtensionNumbers {
    int mid = 0;       ///< the section of the description that a packet belongs to
    int rid = 0;       ///< which size of a video it contains
    int level = 0;     ///< how loud its sound is
    int transport = 0; ///< counts all packets of the connection
};

/// Where the payload of a packet starts. Returns nothing if the packet is shorter than it claims.
std::optional<std::size_t> payload_start(ByteView packet);

/// A packet of sound or video (RFC 3550), as far as a server understands it. Points into the bytes that it
/// was read from.
struct RtpPacket {
    bool marker = false;
    std::uint16_t sequence = 0;
    std::uint32_t timestamp = 0;
    std::uint32_t ssrc = 0;
    std::string_view mid{};
    std::string_view rid{};
    std::optional<int> level{}; ///< in decibels below the maximum: 127 is silence
    std::optional<std::uint16_t> transport{};
    ByteView payload{}; ///< empty in a packet that only probes the line

    static std::optional<RtpPacket> read(ByteView bytes, const ExtensionNumbers& numbers);
};

/// The header of a VP8 payload (RFC 7741 and 6386), which stays readable in an encrypted frame.
struct Vp8Header {
    int key_frame_width = 0;    ///< 0 unless a key frame starts here
    std::size_t picture_at = 0; ///< the position of the picture's number; 0: it has none
    bool long_picture = false;  ///< 15 bits instead of 7
    std::size_t base_at = 0;    ///< the position of the base layer's picture number; 0: it has none

    static Vp8Header read(ByteView payload);
};

} // namespace velmo::forwarding
