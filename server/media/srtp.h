#pragma once
#include "core/bytes.h"
#include "core/secret.h"

#include <memory>
#include <optional>

struct srtp_ctx_t_;

namespace velmo::forwarding {

/// Opens or closes the packets that go one way (RFC 3711). This is the cover around each packet between a
/// member and the server; what members keep from the server is encrypted once more, within.
class Srtp {
public:
    enum class Way { FromMember, ToMember };
    Srtp(const Secret<30>& key, Way way);

    /// To be called before anybody can connect. Tests have a client in the same process, and the library
    /// can't be started twice.
    static void start_library();

    /// In place. None when the packet isn't genuine, or came before.
    std::optional<ByteView> open(std::span<std::uint8_t> packet);
    /// In place; there must be `room` bytes more than the packet has.
    std::optional<ByteView> close(std::span<std::uint8_t> packet_and_room);
    static constexpr std::size_t room = 32;

private:
    struct Free {
        void operator()(srtp_ctx_t_* session) const;
    };
    std::unique_ptr<srtp_ctx_t_, Free> m_session;
};

/// Whether a packet carries control messages (RFC 5761).
inline bool is_control(ByteView packet) { return packet[1] >= 192 && packet[1] < 224; }

} // namespace velmo::forwarding
