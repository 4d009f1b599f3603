#include "rtc/frame_cipher.h"

#include "core/aead.h"
#include "core/base64url.h"
#include "core/verify.h"

#include <openssl/evp.h>

namespace velmo::rtc {
namespace {

// A frame ends with its nonce, the length of the nonce, and the number of the key, of which there is only
// one.
constexpr std::size_t nonce_size = Nonce::extent;
constexpr std::size_t trailer_size = nonce_size + 2;

/// Derived from the text of the room's key rather than its bytes, because that is what other clients do.
Secret<32> frame_key(const Room& room) {
    constexpr std::string_view salt = "LKFrameEncryptionKey";
    auto text = b64url(room.media_key.view());
    Secret<32> key;
    VERIFY(PKCS5_PBKDF2_HMAC(text.data(), static_cast<int>(text.size()), bytes_of(salt).data(),
                             static_cast<int>(salt.size()), 100'000, EVP_sha256(), key.size(),
                             key.data()) == 1);
    wipe({reinterpret_cast<std::uint8_t*>(text.data()), text.size()});
    return key;
}

} // namespace

FrameCipher::FrameCipher(const Room& room) : m_key(frame_key(room)) {}

bool FrameCipher::seal(ByteView frame, std::size_t readable, Bytes& sealed) {
    const auto count = m_count++;
    if (frame.size() < readable || count == UINT32_MAX)
        return false;
    ByteArray<nonce_size> nonce;
    std::ranges::copy(m_sender, nonce.begin());
    for (std::size_t i = 0; i < 4; ++i)
        nonce[m_sender.size() + i] = static_cast<std::uint8_t>(count >> (8 * i));

    sealed.clear();
    sealed.reserve(frame.size() + aead_tag_size + trailer_size);
    sealed.assign(frame.begin(), frame.begin() + static_cast<std::ptrdiff_t>(readable));
    aead_seal(Aead::Aes128Gcm, m_key, nonce, frame.first(readable), frame.subspan(readable), sealed);
    sealed.insert(sealed.end(), nonce.begin(), nonce.end());
    sealed.push_back(nonce_size);
    sealed.push_back(0);
    return true;
}

std::optional<Bytes> FrameCipher::open(ByteView sealed, std::size_t readable) const {
    if (sealed.size() < readable + aead_tag_size + trailer_size)
        return std::nullopt;
    const auto trailer = sealed.last<trailer_size>();
    if (trailer[nonce_size] != nonce_size || trailer[nonce_size + 1] != 0)
        return std::nullopt;
    const auto content = sealed.first(sealed.size() - trailer_size);
    auto frame = aead_open(Aead::Aes128Gcm, m_key, trailer.first<nonce_size>(), content.first(readable),
                           content.subspan(readable));
    if (frame)
        frame->insert(frame->begin(), content.begin(),
                      content.begin() + static_cast<std::ptrdiff_t>(readable));
    return frame;
}

} // namespace velmo::rtc
