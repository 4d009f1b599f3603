#pragma once
#include "core/room.h"

#include <atomic>

namespace velmo::rtc {

/// Encrypts the frames of a server call, so that the media server can forward but not read them. Uses the
/// same format as LiveKit's clients. How much of the beginning of a frame stays readable depends on its type:
/// the server must recognise where a picture starts.
class FrameCipher {
public:
    explicit FrameCipher(const Room& room);
    FrameCipher(const FrameCipher&) = delete;

    /// Returns whether the frame is now sealed. If not, it must not leave this PC.
    bool seal(ByteView frame, std::size_t readable, Bytes& sealed);
    /// Returns nothing unless it was sealed by somebody with the room's key.
    std::optional<Bytes> open(ByteView sealed, std::size_t readable) const;

private:
    const Secret<32> m_key;
    const ByteArray<8> m_sender = random_bytes<8>(); ///< makes a unique nonce together with the count
    std::atomic<std::uint32_t> m_count = 0;
};

} // namespace velmo::rtc
