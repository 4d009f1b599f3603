#include "core/hash.h"

#include "core/verify.h"

#include <openssl/evp.h>

namespace velmo {

ByteArray<32> sha256(ByteView bytes) {
    // Looked up once: OpenSSL searches its providers for every algorithm that is only named.
    static const EVP_MD* const algorithm = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    ByteArray<32> digest;
    VERIFY(EVP_Digest(bytes.data(), bytes.size(), digest.data(), nullptr, algorithm, nullptr) == 1);
    return digest;
}

} // namespace velmo
