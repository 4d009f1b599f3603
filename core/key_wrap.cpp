#include "core/key_wrap.h"

#include "core/verify.h"

#include <openssl/evp.h>

#include <memory>

namespace velmo {

namespace {

constexpr std::size_t nonce_size = 12;
constexpr std::size_t tag_size = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

/// Ready to encrypt or decrypt, with the associated data taken in.
Cipher start(const Secret<32>& key, ByteView nonce, ByteView associated, bool encrypt) {
    Cipher cipher(EVP_CIPHER_CTX_new(), &EVP_CIPHER_CTX_free);
    VERIFY(EVP_CipherInit_ex2(cipher.get(), EVP_aes_256_gcm(), key.data(), nonce.data(), encrypt, nullptr));
    int length = 0;
    VERIFY(EVP_CipherUpdate(cipher.get(), nullptr, &length, associated.data(),
                            static_cast<int>(associated.size())));
    return cipher;
}

} // namespace

KeyWrap wrap_key(const Secret<32>& wrapping_key, const Secret<32>& key, ByteView associated) {
    KeyWrap wrap{};
    auto nonce = std::span(wrap).first<nonce_size>();
    auto ciphertext = std::span(wrap).subspan<nonce_size, 32>();
    auto tag = std::span(wrap).last<tag_size>();

    fill_random(nonce);
    auto cipher = start(wrapping_key, nonce, associated, true);
    int length = 0;
    VERIFY(EVP_CipherUpdate(cipher.get(), ciphertext.data(), &length, key.data(), 32));
    VERIFY(EVP_CipherFinal_ex(cipher.get(), tag.data(), &length));
    VERIFY(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_GET_TAG, tag_size, tag.data()));
    return wrap;
}

std::optional<Secret<32>> unwrap_key(const Secret<32>& wrapping_key, ByteView wrap, ByteView associated) {
    if (wrap.size() != std::tuple_size_v<KeyWrap>)
        return std::nullopt;
    auto ciphertext = wrap.subspan(nonce_size, 32);
    ByteArray<tag_size> tag;
    std::ranges::copy(wrap.last<tag_size>(), tag.begin());

    auto cipher = start(wrapping_key, wrap.first<nonce_size>(), associated, false);
    Secret<32> key;
    int length = 0;
    VERIFY(EVP_CipherUpdate(cipher.get(), key.data(), &length, ciphertext.data(), 32));
    VERIFY(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_TAG, tag_size, tag.data()));
    // No bytes are left to write, but the call wants a place for them.
    ByteArray<tag_size> nothing;
    if (EVP_CipherFinal_ex(cipher.get(), nothing.data(), &length) != 1)
        return std::nullopt;
    return key;
}

} // namespace velmo
