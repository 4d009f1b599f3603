#include "core/evp_key.h"

#include "core/verify.h"

#include <openssl/core_names.h>
#include <openssl/err.h>

namespace velmo {

namespace {

using Context = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

/// A context that makes keys of one kind. OpenSSL searches its providers whenever one is created, so each
/// thread keeps its own.
EVP_PKEY_CTX* factory(KeyUse use) {
    static constexpr auto open = [](const char* kind) {
        Context context(EVP_PKEY_CTX_new_from_name(nullptr, kind, nullptr), EVP_PKEY_CTX_free);
        VERIFY(EVP_PKEY_fromdata_init(context.get()) == 1);
        return context;
    };
    static thread_local const Context ed25519 = open("ED25519");
    static thread_local const Context x25519 = open("X25519");
    return use == KeyUse::Sign ? ed25519.get() : x25519.get();
}

EvpKey make(KeyUse use, const Secret<32>* secret, const PublicKey* public_key) {
    // OpenSSL only reads the parameters, but uses the same non-const type in both directions.
    const auto octets = [](const char* name, const std::uint8_t* bytes) {
        return OSSL_PARAM_construct_octet_string(name, const_cast<std::uint8_t*>(bytes), 32);
    };
    OSSL_PARAM parameters[3];
    OSSL_PARAM* next = parameters;
    if (secret)
        *next++ = octets(OSSL_PKEY_PARAM_PRIV_KEY, secret->data());
    if (public_key)
        *next++ = octets(OSSL_PKEY_PARAM_PUB_KEY, public_key->data());
    *next = OSSL_PARAM_construct_end();

    EVP_PKEY* key = nullptr;
    VERIFY(EVP_PKEY_fromdata(factory(use), &key, secret ? EVP_PKEY_KEYPAIR : EVP_PKEY_PUBLIC_KEY,
                             parameters) == 1);
    return EvpKey(key);
}

} // namespace

EvpKey public_evp_key(KeyUse use, const PublicKey& public_key) { return make(use, nullptr, &public_key); }

EvpKey evp_key(KeyUse use, const Secret<32>& secret) { return make(use, &secret, nullptr); }

EvpKey evp_key(KeyUse use, const Secret<32>& secret, const PublicKey& public_key) {
    return make(use, &secret, &public_key);
}

PublicKey public_half(const EvpKey& key) {
    PublicKey bytes;
    std::size_t length = bytes.size();
    VERIFY(EVP_PKEY_get_raw_public_key(key.get(), bytes.data(), &length) == 1);
    return bytes;
}

AgreementKey::AgreementKey(EvpKey pair)
    : m_public_key(public_half(pair)),
      m_context(EVP_PKEY_CTX_new_from_pkey(nullptr, pair.get(), nullptr), EVP_PKEY_CTX_free) {
    VERIFY(EVP_PKEY_derive_init(m_context.get()) == 1);
}

std::optional<Secret<32>> AgreementKey::agree(const PublicKey& other) const {
    // Creating a key costs far more than giving it a new value, so each thread reuses one key for all peers.
    static thread_local const EvpKey peer = public_evp_key(KeyUse::Agree, PublicKey{});
    VERIFY(EVP_PKEY_set1_encoded_public_key(peer.get(), other.data(), other.size()) == 1);

    const Context context(EVP_PKEY_CTX_dup(m_context.get()), EVP_PKEY_CTX_free);
    VERIFY(EVP_PKEY_derive_set_peer_ex(context.get(), peer.get(), /* validate_peer */ 0) == 1);
    Secret<32> shared;
    std::size_t length = shared.size();
    if (EVP_PKEY_derive(context.get(), shared.data(), &length) != 1) {
        // OpenSSL keeps errors per thread: the next TLS call would mistake this one for its own.
        ERR_clear_error();
        return std::nullopt;
    }
    return shared;
}

} // namespace velmo
