#pragma once
#include "core/bytes.h"
#include "core/secret.h"

#include <bitset>
#include <memory>
#include <optional>
#include <unordered_map>

namespace velmo::forwarding {

/// Decrypts or encrypts the packets in one direction (RFC 3711). This protects each packet between a
/// participant and the server; what participants hide from the server is additionally encrypted inside.
///
/// libsrtp isn't used because it takes six times as long, which was a third of the server's time.
class Srtp {
public:
    /// The connection's key and salt.
    explicit Srtp(const Secret<30>& key);
    ~Srtp();

    /// Decrypts in place. Returns nothing if the packet isn't genuine or arrived before.
    std::optional<ByteView> open(std::span<std::uint8_t> packet);
    /// Encrypts in place; there must be `room` additional bytes after the packet.
    std::optional<ByteView> close(std::span<std::uint8_t> packet_and_room);
    static constexpr std::size_t room = 14;

private:
    /// The packet numbers of one source.
    class Numbers {
    public:
        /// A packet only contains the end of its number. Returns nothing if it is from before the first one.
        std::optional<std::uint64_t> whole(std::uint16_t end) const;
        bool is_new(std::uint64_t number) const;
        void add(std::uint64_t number);

    private:
        static constexpr std::size_t remembered = 1024;
        std::bitset<remembered> m_came;
        std::uint64_t m_next = 0;
    };
    struct Source {
        Numbers media{};
        Numbers control{};
        std::uint64_t last_used = 0;
    };
    class Cover;

    std::optional<ByteView> open_media(std::span<std::uint8_t> packet);
    std::optional<ByteView> open_control(std::span<std::uint8_t> packet);
    const Source& known(std::uint32_t ssrc) const;
    Source& use(std::uint32_t ssrc);

    std::unique_ptr<Cover> m_media, m_control;
    std::unordered_map<std::uint32_t, Source> m_sources; ///< by SSRC
    std::uint64_t m_packets = 0;
    std::uint32_t m_control_packets = 0;
};

/// Whether a packet contains control messages (RFC 5761).
inline bool is_control(ByteView packet) { return packet[1] >= 192 && packet[1] < 224; }

} // namespace velmo::forwarding
