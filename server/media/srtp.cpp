#include "server/media/srtp.h"

#include "core/verify.h"

#include <mutex>
#include <pc/srtp_session.h>
#include <srtp2/srtp.h>

namespace velmo::forwarding {

namespace {

constexpr unsigned long remembered_packets = 1024;

} // namespace

void Srtp::Free::operator()(srtp_ctx_t_* session) const { srtp_dealloc(session); }

void Srtp::start_library() {
    static std::once_flag once;
    std::call_once(once, [] {
        cricket::ProhibitLibsrtpInitialization();
        srtp_init(); // An error says that the client got there first.
    });
}

Srtp::Srtp(const Secret<30>& key, Way way) {
    start_library();
    srtp_policy_t policy{};
    srtp_crypto_policy_set_aes_cm_128_hmac_sha1_80(&policy.rtp);
    srtp_crypto_policy_set_aes_cm_128_hmac_sha1_80(&policy.rtcp);
    policy.ssrc.type = way == Way::FromMember ? ssrc_any_inbound : ssrc_any_outbound;
    auto copy = key;
    policy.key = copy.data();
    policy.window_size = remembered_packets;
    policy.allow_repeat_tx = 1; // Some packets are sent again on request.
    srtp_t session = nullptr;
    VERIFY(srtp_create(&session, &policy) == srtp_err_status_ok);
    m_session.reset(session);
}

std::optional<ByteView> Srtp::open(std::span<std::uint8_t> packet) {
    if (packet.size() < 12)
        return std::nullopt;
    int size = static_cast<int>(packet.size());
    const auto unprotect = is_control(packet) ? srtp_unprotect_rtcp : srtp_unprotect;
    if (unprotect(m_session.get(), packet.data(), &size) != srtp_err_status_ok)
        return std::nullopt;
    return packet.first(static_cast<std::size_t>(size));
}

std::optional<ByteView> Srtp::close(std::span<std::uint8_t> packet_and_room) {
    int size = static_cast<int>(packet_and_room.size() - room);
    const auto protect = is_control(packet_and_room) ? srtp_protect_rtcp : srtp_protect;
    if (protect(m_session.get(), packet_and_room.data(), &size) != srtp_err_status_ok)
        return std::nullopt;
    return packet_and_room.first(static_cast<std::size_t>(size));
}

} // namespace velmo::forwarding
