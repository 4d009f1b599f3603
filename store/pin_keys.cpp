/*
 * Turns a PIN into two keys: stretch_pin makes each guess slow, then PinKeys mixes the result with
 * the device secret through HKDF.
 */
#include "store/pin_keys.h"

#include "core/hash.h"
#include "core/labels.h"
#include "core/verify.h"

#include <openssl/evp.h>

namespace velmo {

bool is_pin(std::string_view text) {
    return text.size() == 6 && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

Secret<32> stretch_pin(std::string_view pin, const PinSalt& salt, unsigned rounds) {
    Secret<32> stretched;
    VERIFY(PKCS5_PBKDF2_HMAC(pin.data(), static_cast<int>(pin.size()), salt.data(), salt.size(),
                             static_cast<int>(rounds), EVP_sha256(), 32, stretched.data()) == 1);
    return stretched;
}

PinKeys::PinKeys(const Secret<32>& stretched_pin, const Secret<32>& device_secret) {
    auto key = hkdf_extract(bytes_of(labels::vault), {stretched_pin.view(), device_secret.view()});
    // Only the labels "a" and "b" set the two keys apart; changing either gives a different key,
    // which can't open existing wraps.
    main = hkdf_expand(key, {bytes_of("a")});
    secret_account = hkdf_expand(key, {bytes_of("b")});
}

} // namespace velmo
