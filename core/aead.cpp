#include "core/aead.h"

#include "core/verify.h"

#include <openssl/evp.h>

#include <memory>

namespace velmo {

namespace {

using Context = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

/// Looked up once, because OpenSSL searches its providers each time an algorithm is named.
const EVP_CIPHER* cipher_of(Aead algorithm) {
    static const EVP_CIPHER* const chacha20 = EVP_CIPHER_fetch(nullptr, "ChaCha20-Poly1305", nullptr);
    static const EVP_CIPHER* const aes256 = EVP_CIPHER_fetch(nullptr, "AES-256-GCM", nullptr);
    static const EVP_CIPHER* const aes128 = EVP_CIPHER_fetch(nullptr, "AES-128-GCM", nullptr);
    switch (algorithm) {
    case Aead::ChaCha20Poly1305:
        return chacha20;
    case Aead::Aes256Gcm:
        return aes256;
    case Aead::Aes128Gcm:
        return aes128;
    }
}

enum class Direction { Open = 0, Seal = 1 };

Context start(Direction direction, Aead algorithm, const Secret<32>& key, Nonce nonce,
              ByteView associated_data) {
    Context context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    VERIFY(EVP_CipherInit_ex2(context.get(), cipher_of(algorithm), key.data(), nonce.data(),
                              static_cast<int>(direction), nullptr) == 1);
    int length = 0;
    VERIFY(associated_data.empty() ||
           EVP_CipherUpdate(context.get(), nullptr, &length, associated_data.data(),
                            static_cast<int>(associated_data.size())) == 1);
    return context;
}

} // namespace

void aead_seal(Aead algorithm, const Secret<32>& key, Nonce nonce, ByteView associated_data,
               ByteView plaintext, Bytes& out) {
    VERIFY(plaintext.size() <= aead_max_plaintext);
    const auto start_of_ciphertext = out.size();
    out.resize(start_of_ciphertext + plaintext.size() + aead_tag_size);
    std::uint8_t* ciphertext = out.data() + start_of_ciphertext;
    std::uint8_t* tag = ciphertext + plaintext.size();

    const auto context = start(Direction::Seal, algorithm, key, nonce, associated_data);
    int length = 0;
    VERIFY(plaintext.empty() || EVP_CipherUpdate(context.get(), ciphertext, &length, plaintext.data(),
                                                 static_cast<int>(plaintext.size())) == 1);
    VERIFY(EVP_CipherFinal_ex(context.get(), tag, &length) == 1);
    VERIFY(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_GET_TAG, aead_tag_size, tag) == 1);
}

std::optional<Bytes> aead_open(Aead algorithm, const Secret<32>& key, Nonce nonce, ByteView associated_data,
                               ByteView sealed) {
    if (sealed.size() < aead_tag_size || sealed.size() > aead_max_plaintext + aead_tag_size)
        return std::nullopt;
    const auto ciphertext = sealed.first(sealed.size() - aead_tag_size);
    ByteArray<aead_tag_size> tag;
    std::ranges::copy(sealed.last(aead_tag_size), tag.begin());

    const auto context = start(Direction::Open, algorithm, key, nonce, associated_data);
    Bytes plaintext(ciphertext.size());
    int length = 0;
    VERIFY(ciphertext.empty() || EVP_CipherUpdate(context.get(), plaintext.data(), &length, ciphertext.data(),
                                                  static_cast<int>(ciphertext.size())) == 1);
    VERIFY(EVP_CIPHER_CTX_ctrl(context.get(), EVP_CTRL_AEAD_SET_TAG, aead_tag_size, tag.data()) == 1);
    if (EVP_CipherFinal_ex(context.get(), tag.data(), &length) != 1)
        return std::nullopt;
    return plaintext;
}

} // namespace velmo
