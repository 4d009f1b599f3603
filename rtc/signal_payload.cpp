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

std::optional<SignalPayload> read_signal_payload(ByteView json) {
    SignalPayload payload;
    if (!read_record(text_of(json), payload))
        return std::nullopt;
    if (payload.candidate && payload.candidate->sdp_m_line_index &&
        !std::in_range<std::int32_t>(*payload.candidate->sdp_m_line_index))
        return std::nullopt;
    return payload;
}

std::string write_signal_payload(const SignalPayload& payload) {
    return write_record<RecordForm::Wire>(payload);
}

} // namespace rtc
} // namespace velmo
