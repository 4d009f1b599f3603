#pragma once
#include "core/room.h"

#include <atomic>

namespace velmo::rtc {

/// Encrypts the frames of a call that goes over a media server, which passes them on and never learns the
/// key. The form is the one that LiveKit's clients agree on. How much of a frame's start stays readable
/// depends on its kind: the server has to recognise where a picture can begin.
class FrameCipher {
public:
    explicit FrameCipher(const Room& room);
    FrameCipher(const FrameCipher&) = delete;

    /// Whether it is now sealed. What isn't must not leave this PC.
    bool seal(ByteView frame, std::size_t readable, Bytes& sealed);
    /// None unless somebody with the room's key sealed it.
    std::optional<Bytes> open(ByteView sealed, std::size_t readable) const;

private:
    const Secret<32> m_key;
    const ByteArray<8> m_sender = random_bytes<8>(); ///< with the count: a nonce that nobody uses twice
    std::atomic<std::uint32_t> m_count = 0;
};

} // namespace velmo::rtc
