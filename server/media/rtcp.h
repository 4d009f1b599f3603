#pragma once
#include "core/bytes.h"

#include <variant>
#include <vector>

/// What both ends of a connection tell each other about its packets (RFC 3550 and 4585).
namespace velmo::forwarding {

/// A sender's report: when a moment of the sound or video took place in the sender's time, so that the two
/// can be synchronised.
struct SenderReport {
    std::uint32_t ssrc = 0;
    std::uint64_t wall_clock = 0;
    std::uint32_t timestamp = 0;
    std::uint32_t packets = 0;
    std::uint32_t bytes = 0;

    Bytes write() const;
};
/// A receiver's report about one source.
struct ReceiverReport {
    std::uint32_t ssrc = 0;
    std::uint32_t lost = 0;
    std::uint32_t highest = 0; ///< the highest extended sequence number
    std::uint32_t last_sender_report = 0;
    std::uint32_t since_then = 0; ///< in 1/65536 s

    Bytes write() const;
};
struct KeyFrameRequest {
    std::uint32_t ssrc = 0;

    Bytes write() const;
};
struct RepeatRequest {
    std::uint32_t ssrc = 0;
    std::vector<std::uint16_t> sequences{};

    Bytes write() const;
};
/// When the packets of the whole connection arrived, for estimating how fast the line is.
struct ArrivalReport {
    ByteView bytes; ///< unparsed; see arrivals.h
};

using ControlMessage = std::variant<SenderReport, KeyFrameRequest, RepeatRequest, ArrivalReport>;

/// The messages in a packet, without those that a server has no use for.
std::vector<ControlMessage> read_control(ByteView packet);

} // namespace velmo::forwarding
