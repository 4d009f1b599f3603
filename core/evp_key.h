#pragma once
#include "core/identity.h"

#include <openssl/evp.h>

#include <memory>
#include <optional>

/// Curve25519 keys in OpenSSL's form. Only for use inside core/.
namespace velmo {

struct EvpKeyDeleter {
    void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
};
/// Wipes its secret when destroyed.
using EvpKey = std::unique_ptr<EVP_PKEY, EvpKeyDeleter>;

enum class KeyUse { Sign, Agree }; ///< Ed25519 or X25519

/// A public key without its secret half.
EvpKey public_evp_key(KeyUse use, const PublicKey& public_key);
/// Computes the public half, which costs as much as using the key once.
EvpKey evp_key(KeyUse use, const Secret<32>& secret);
/// Trusts the caller that both halves belong together.
EvpKey evp_key(KeyUse use, const Secret<32>& secret, const PublicKey& public_key);

PublicKey public_half(const EvpKey& key);

/// An X25519 key pair prepared for agreeing with many other keys. Safe to use from several threads at once.
class AgreementKey {
public:
    explicit AgreementKey(EvpKey pair);

    const PublicKey& public_key() const { return m_public_key; }
    /// Both sides compute the same secret. Returns nothing if the other key is one of the few that give zero
    /// with every secret.
    std::optional<Secret<32>> agree(const PublicKey& other) const;

private:
    PublicKey m_public_key;
    std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> m_context;
};

} // namespace velmo
