#include "core/hash.h"

#include "core/verify.h"

#include <openssl/core_names.h>
#include <openssl/evp.h>

#include <memory>

namespace velmo {

namespace {

/// HMAC-SHA256 without a key, to copy for each use: looking up algorithms costs more than the work itself.
const EVP_MAC_CTX* keyless_hmac() {
    static const EVP_MAC_CTX* const context = [] {
        EVP_MAC* hmac = EVP_MAC_fetch(nullptr, "HMAC", nullptr);
        EVP_MAC_CTX* made = EVP_MAC_CTX_new(hmac);
        char digest[] = "SHA256";
        const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, digest, 0),
                                         OSSL_PARAM_construct_end()};
        VERIFY(EVP_MAC_CTX_set_params(made, parameters) == 1);
        EVP_MAC_free(hmac);
        return made;
    }();
    return context;
}

class Hmac {
public:
    explicit Hmac(ByteView key) : m_context(EVP_MAC_CTX_dup(keyless_hmac()), EVP_MAC_CTX_free) {
        VERIFY(EVP_MAC_init(m_context.get(), key.data(), key.size(), nullptr) == 1);
    }
    void add(ByteView bytes) { VERIFY(EVP_MAC_update(m_context.get(), bytes.data(), bytes.size()) == 1); }
    void add(std::initializer_list<ByteView> parts) {
        for (const auto part : parts)
            add(part);
    }
    Secret<32> code() {
        Secret<32> code;
        std::size_t length = 0;
        VERIFY(EVP_MAC_final(m_context.get(), code.data(), &length, code.size()) == 1);
        return code;
    }

private:
    std::unique_ptr<EVP_MAC_CTX, decltype(&EVP_MAC_CTX_free)> m_context;
};

} // namespace

ByteArray<32> sha256(ByteView bytes) {
    static const EVP_MD* const algorithm = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    ByteArray<32> digest;
    VERIFY(EVP_Digest(bytes.data(), bytes.size(), digest.data(), nullptr, algorithm, nullptr) == 1);
    return digest;
}

Secret<32> hmac_sha256(ByteView key, std::initializer_list<ByteView> message) {
    Hmac hmac(key);
    hmac.add(message);
    return hmac.code();
}

Secret<32> hkdf_extract(ByteView salt, std::initializer_list<ByteView> key_material) {
    static constexpr ByteArray<32> no_salt{};
    return hmac_sha256(salt.empty() ? ByteView(no_salt) : salt, key_material);
}

Secret<32> hkdf_expand(const Secret<32>& key, std::initializer_list<ByteView> purpose) {
    static constexpr ByteArray<1> first_block{1};
    Hmac hmac(key.view());
    hmac.add(purpose);
    hmac.add(first_block);
    return hmac.code();
}

} // namespace velmo
