#include "core/hash.h"

#include "core/verify.h"

#include <openssl/evp.h>

#include <memory>

namespace velmo {

namespace {

/// Looked up once, because OpenSSL searches its providers each time an algorithm is named.
const EVP_MD* sha256_algorithm() {
    static const EVP_MD* const algorithm = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    return algorithm;
}

/// RFC 2104 on top of plain hashing: takes half as long as OpenSSL's own HMAC for messages of one or two
/// blocks.
class Hmac {
public:
    explicit Hmac(ByteView key) {
        if (key.size() > m_key.size())
            std::ranges::copy(sha256(key), m_key.data());
        else
            std::ranges::copy(key, m_key.data());
        start(0x36);
    }
    void add(ByteView bytes) { VERIFY(EVP_DigestUpdate(m_context.get(), bytes.data(), bytes.size()) == 1); }
    void add(std::initializer_list<ByteView> parts) {
        for (const auto part : parts)
            add(part);
    }
    Secret<32> code() {
        const auto inner = finish();
        start(0x5C);
        add(inner.view());
        return finish();
    }

private:
    void start(std::uint8_t padding) {
        Secret<64> block;
        std::ranges::transform(m_key.view(), block.data(), [&](std::uint8_t byte) { return byte ^ padding; });
        VERIFY(EVP_DigestInit_ex2(m_context.get(), sha256_algorithm(), nullptr) == 1);
        add(block.view());
    }
    Secret<32> finish() {
        Secret<32> digest;
        VERIFY(EVP_DigestFinal_ex(m_context.get(), digest.data(), nullptr) == 1);
        return digest;
    }

    Secret<64> m_key;
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> m_context{EVP_MD_CTX_new(), EVP_MD_CTX_free};
};

} // namespace

ByteArray<32> sha256(ByteView bytes) {
    ByteArray<32> digest;
    VERIFY(EVP_Digest(bytes.data(), bytes.size(), digest.data(), nullptr, sha256_algorithm(), nullptr) == 1);
    return digest;
}

void Sha256::Free::operator()(evp_md_ctx_st* context) const { EVP_MD_CTX_free(context); }

Sha256::Sha256() : m_context(EVP_MD_CTX_new()) { start(); }
void Sha256::start() { VERIFY(EVP_DigestInit_ex2(m_context.get(), sha256_algorithm(), nullptr) == 1); }
void Sha256::add(ByteView bytes) {
    VERIFY(EVP_DigestUpdate(m_context.get(), bytes.data(), bytes.size()) == 1);
}
ByteArray<32> Sha256::finish() {
    ByteArray<32> digest;
    VERIFY(EVP_DigestFinal_ex(m_context.get(), digest.data(), nullptr) == 1);
    start();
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
