/*
 * Signs and checks messages with Ed25519 through OpenSSL, and builds an identity from its two
 * secrets. The public keys and the account id are derived from those secrets, so they can't
 * disagree with them. The signing key object is rebuilt from the seed for each signature, while
 * the agreement key object is made once and kept.
 */
#include "core/identity.h"

#include "core/evp_key.h"
#include "core/ids.h"
#include "core/verify.h"

#include <openssl/err.h>

namespace velmo {

namespace {

using DigestContext = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

} // namespace

AccountId account_id(const PublicKey& signing_key) { return account_id_of_bytes(signing_key); }

PublicKey signing_public_key(const Secret<32>& seed) { return public_half(evp_key(KeyUse::Sign, seed)); }

Signature sign(const Secret<32>& seed, const PublicKey& public_key, ByteView message) {
    const auto key = evp_key(KeyUse::Sign, seed, public_key);
    const DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // No digest is named, because Ed25519 does its own hashing and OpenSSL refuses one here.
    VERIFY(EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    Signature signature;
    // Goes in as the room in the buffer and comes back as the length written.
    std::size_t length = signature.size();
    VERIFY(EVP_DigestSign(context.get(), signature.data(), &length, message.data(), message.size()) == 1);
    return signature;
}

bool verify_signature(ByteView public_key, ByteView message, ByteView signature) {
    PublicKey signer;
    // The views can have any length, so this must come before the copy into the 32-byte array.
    if (public_key.size() != signer.size() || signature.size() != std::tuple_size_v<Signature>)
        return false;
    std::ranges::copy(public_key, signer.begin());

    const auto key = public_evp_key(KeyUse::Sign, signer);
    const DigestContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    VERIFY(EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key.get()) == 1);
    // Only 1 means valid; 0 and negative results both count as a rejection.
    const bool valid = EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(),
                                        message.size()) == 1;
    if (!valid)
        ERR_clear_error(); // otherwise the thread's next TLS call would mistake the error for its own
    return valid;
}

Identity Identity::from_keys(const Secret<32>& seed, const Secret<32>& x25519_secret) {
    Identity identity;
    identity.m_seed = seed;
    identity.m_public_key = signing_public_key(seed);
    identity.m_x25519_secret = x25519_secret;
    // Copies of the identity share this one key object. It must exist before the next line reads
    // the public key from it.
    identity.m_agreement_key = std::make_shared<const AgreementKey>(evp_key(KeyUse::Agree, x25519_secret));
    identity.m_x25519_public = identity.m_agreement_key->public_key();
    identity.m_account = account_id(identity.m_public_key);
    return identity;
}

std::optional<Secret<32>> Identity::agree(const PublicKey& other) const {
    return m_agreement_key->agree(other);
}

} // namespace velmo
