#pragma once
#include "core/secret.h"

#include <cstdint>
#include <limits>
#include <optional>

/// Authenticated encryption: whoever opens knows that neither the content nor the associated data was
/// altered. A nonce must never serve twice under one key.
namespace velmo {

enum class Aead {
    ChaCha20Poly1305,
    Aes256Gcm,
    Aes128Gcm, ///< takes the first half of the key
};

using Nonce = std::span<const std::uint8_t, 12>;

/// What is sealed is this much longer than its plaintext: the tag follows the ciphertext.
inline constexpr std::size_t aead_tag_size = 16;
inline constexpr std::size_t aead_max_plaintext = std::numeric_limits<std::int32_t>::max() - aead_tag_size;

/// Appends ciphertext and tag to out. The plaintext may have aead_max_plaintext bytes.
void aead_seal(Aead algorithm, const Secret<32>& key, Nonce nonce, ByteView associated_data,
               ByteView plaintext, Bytes& out);

/// None when key, nonce, associated data and content don't belong together.
std::optional<Bytes> aead_open(Aead algorithm, const Secret<32>& key, Nonce nonce, ByteView associated_data,
                               ByteView sealed);

} // namespace velmo
