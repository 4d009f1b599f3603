#include "core/key_wrap.h"

#include "core/aead.h"

namespace velmo {

KeyWrap wrap_key(const Secret<32>& wrapping_key, const Secret<32>& key, ByteView associated) {
    auto nonce = random_bytes<12>();
    Bytes bytes(nonce.begin(), nonce.end());
    aead_seal(Aead::Aes256Gcm, wrapping_key, nonce, associated, key.view(), bytes);

    KeyWrap wrap;
    std::ranges::copy(bytes, wrap.begin());
    return wrap;
}

std::optional<Secret<32>> unwrap_key(const Secret<32>& wrapping_key, ByteView wrap, ByteView associated) {
    if (wrap.size() != std::tuple_size_v<KeyWrap>)
        return std::nullopt;
    auto opened = aead_open(Aead::Aes256Gcm, wrapping_key, wrap.first<12>(), associated, wrap.subspan<12>());
    if (!opened)
        return std::nullopt;
    auto key = Secret<32>::from(*opened);
    wipe(*opened);
    return key;
}

} // namespace velmo
