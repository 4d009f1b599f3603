#pragma once
#include "core/secret.h"

#include <initializer_list>
#include <memory>

struct evp_md_ctx_st;

namespace velmo {

ByteArray<32> sha256(ByteView bytes);

/// SHA-256 of data that arrives in pieces.
class Sha256 {
public:
    Sha256();
    void add(ByteView bytes);
    /// Returns the hash and starts over.
    ByteArray<32> finish();

private:
    void start();

    struct Free {
        void operator()(evp_md_ctx_st* context) const;
    };
    std::unique_ptr<evp_md_ctx_st, Free> m_context;
};

/// HMAC-SHA256 of the concatenated parts.
Secret<32> hmac_sha256(ByteView key, std::initializer_list<ByteView> message);

/// HKDF-SHA256 (RFC 5869): extract one uniform key from secret material, then expand it into a separate key
/// for each purpose.
Secret<32> hkdf_extract(ByteView salt, std::initializer_list<ByteView> key_material);
Secret<32> hkdf_expand(const Secret<32>& key, std::initializer_list<ByteView> purpose);

} // namespace velmo
