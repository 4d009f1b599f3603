#include "rtc/signal_payload.h"

#include "core/record_reader.h"
#include "core/record_writer.h"

namespace velmo {

template <>
inline constexpr auto fields<rtc::SessionDescription> = std::tuple{
    Field{"type", &rtc::SessionDescription::type},
    Field{"sdp", &rtc::SessionDescription::sdp},
};

template <>
inline constexpr auto fields<rtc::IceCandidate> = std::tuple{
    Field{"candidate", &rtc::IceCandidate::candidate},
    Field{"sdpMid", &rtc::IceCandidate::sdp_mid},
    Field{"sdpMLineIndex", &rtc::IceCandidate::sdp_m_line_index},
    Field{"usernameFragment", &rtc::IceCandidate::username_fragment},
};

template <>
inline constexpr auto fields<rtc::SignalPayload> = std::tuple{
    Field{"desc", &rtc::SignalPayload::description},
    Field{"candidate", &rtc::SignalPayload::candidate},
    Field{"ch", &rtc::SignalPayload::channel},
};

namespace rtc {
namespace {

bool is_possible(const IceCandidate& candidate) {
    return std::in_range<std::int32_t>(candidate.sdp_m_line_index.value_or(0));
}

} // namespace

std::optional<SignalPayload> read_signal_payload(ByteView json) {
    SignalPayload payload;
    if (!read_record(text_of(json), payload))
        return std::nullopt;
    if (payload.candidate && !is_possible(*payload.candidate))
        return std::nullopt;
    return payload;
}

std::string write_signal_payload(const SignalPayload& payload) {
    return write_record<RecordForm::Wire>(payload);
}

std::optional<IceCandidate> read_ice_candidate(ByteView json) {
    IceCandidate candidate;
    if (!read_record(text_of(json), candidate) || !is_possible(candidate))
        return std::nullopt;
    return candidate;
}

std::string write_ice_candidate(const IceCandidate& candidate) {
    return write_record<RecordForm::Wire>(candidate);
}

} // namespace rtc
} // namespace velmo
