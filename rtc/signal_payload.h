#pragma once
#include "core/bytes.h"

#include <cstdint>
#include <optional>
#include <string>

/// What two sides send each other in order to establish and change their connection.
namespace velmo::rtc {

struct SessionDescription {
    std::string type; ///< "offer", "pranswer" or "answer"
    std::string sdp;
    bool operator==(const SessionDescription&) const = default;
};

/// An address at which a side may be reachable.
struct IceCandidate {
    std::string candidate;
    std::optional<std::string> sdp_mid{};
    std::optional<std::int64_t> sdp_m_line_index{}; ///< fits into 32 bits
    std::optional<std::string> username_fragment{};
    bool operator==(const IceCandidate&) const = default;
};

/// Contains either a description or a candidate.
struct SignalPayload {
    std::optional<SessionDescription> description{};
    std::optional<IceCandidate> candidate{};
    /// Which of several links between the two sides; nothing: the main one.
    std::optional<std::string> channel{};
    bool operator==(const SignalPayload&) const = default;
};

std::optional<SignalPayload> read_signal_payload(ByteView json);
std::string write_signal_payload(const SignalPayload& payload);

/// Parses a single candidate as browsers write it.
std::optional<IceCandidate> read_ice_candidate(ByteView json);
std::string write_ice_candidate(const IceCandidate& candidate);

} // namespace velmo::rtc
