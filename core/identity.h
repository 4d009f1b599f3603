#pragma once
#include "core/secret.h"

#include <memory>
#include <optional>
#include <string>

namespace velmo {

/// The id of an account: 22 characters of base64url, derived from its public signing key.
using AccountId = std::string;

class AgreementKey;

using PublicKey = ByteArray<32>; ///< Ed25519 or X25519
using Signature = ByteArray<64>; ///< Ed25519

AccountId account_id(const PublicKey& signing_key);

/// The Ed25519 public key that belongs to a seed. Wipes all secrets it needed on the way.
PublicKey signing_public_key(const Secret<32>& seed);
/// `public_key` must belong to the seed: a signature made with another key gives the seed away.
Signature sign(const Secret<32>& seed, const PublicKey& public_key, ByteView message);
bool verify_signature(ByteView public_key, ByteView message, ByteView signature);

/// An account's two independent key pairs: Ed25519 for signing, X25519 for receiving messages.
class Identity {
public:
    static Identity from_keys(const Secret<32>& seed, const Secret<32>& x25519_secret);

    const Secret<32>& seed() const { return m_seed; }
    const PublicKey& public_key() const { return m_public_key; }
    const Secret<32>& x25519_secret() const { return m_x25519_secret; }
    /// The key that others seal messages to, and by which they know this account.
    const PublicKey& x25519_public() const { return m_x25519_public; }
    const AccountId& account() const { return m_account; }

    Signature sign(ByteView message) const { return velmo::sign(m_seed, m_public_key, message); }
    /// The secret shared with the owner of that X25519 key. Returns nothing for an invalid key.
    std::optional<Secret<32>> agree(const PublicKey& other) const;

private:
    Identity() = default;

    Secret<32> m_seed;
    PublicKey m_public_key{};
    Secret<32> m_x25519_secret;
    PublicKey m_x25519_public{};
    std::shared_ptr<const AgreementKey> m_agreement_key;
    AccountId m_account;
};

} // namespace velmo
