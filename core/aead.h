#pragma once
#include "core/secret.h"

#include <cstdint>
#include <limits>
#include <optional>

/// Authenticated encryption: opening fails if the content or the associated data was altered. Never use a
/// nonce twice under the same key.
namespace velmo {

enum class Aead {
    ChaCha20Poly1305,
    Aes256Gcm,
    Aes128Gcm, ///< uses the first half of the key
};

using Nonce = std::span<const std::uint8_t, 12>;

/// Sealing adds this many bytes: the tag that follows the ciphertext.
inline constexpr std::size_t aead_tag_size = 16;
inline constexpr std::size_t aead_max_plaintext = std::numeric_limits<std::int32_t>::max() - aead_tag_size;

/// Appends ciphertext and tag to `out`. The plaintext may be up to aead_max_plaintext bytes long.
void aead_seal(Aead algorithm, const Secret<32>& key, Nonce nonce, ByteView associated_data,
               ByteView plaintext, Bytes& out);

/// Returns nothing unless key, nonce, associated data and content belong together.
std::optional<Bytes> aead_open(Aead algorithm, const Secret<32>& key, Nonce nonce, ByteView associated_data,
                               ByteView sealed);

} // namespace velmo
