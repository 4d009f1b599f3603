#pragma once
#include "core/identity.h"

#include <optional>
#include <string_view>

/// Hybrid public key encryption (RFC 9180) in authenticated mode, up to the keys for the first message: DHKEM
/// with X25519, HKDF-SHA256, ChaCha20-Poly1305.
namespace velmo::hpke {

/// The part of the key schedule that depends only on the purpose ("info" in the RFC).
using Purpose = ByteArray<65>;
Purpose purpose(std::string_view info);

struct MessageKey {
    Secret<32> key;
    Secret<12> nonce;
};

struct Encapsulation {
    PublicKey key; ///< lets the recipient compute the same message key
    MessageKey message_key;
};

/// Both return nothing if one of the public keys is invalid. Use new randomness for each message.
std::optional<Encapsulation> encapsulate(const Secret<32>& randomness, const Identity& sender,
                                         const PublicKey& recipient, const Purpose& purpose);
std::optional<MessageKey> decapsulate(const PublicKey& encapsulated, const Identity& recipient,
                                      const PublicKey& sender, const Purpose& purpose);

} // namespace velmo::hpke
