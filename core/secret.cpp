#include "core/secret.h"

#include "core/verify.h"

#include <openssl/crypto.h>
#include <openssl/rand.h>

namespace velmo {

void wipe(std::span<std::uint8_t> memory) noexcept { OPENSSL_cleanse(memory.data(), memory.size()); }

void fill_random(std::span<std::uint8_t> memory) {
    VERIFY(RAND_priv_bytes(memory.data(), static_cast<int>(memory.size())) == 1);
}

} // namespace velmo
