#pragma once
#include "core/secret.h"

#include <optional>

namespace velmo {

/// A 32-byte key encrypted with another key (AES-256-GCM): a fresh nonce, the ciphertext, the tag.
using KeyWrap = ByteArray<12 + 32 + 16>;

/// The associated data isn't stored in the wrap, but the same data is needed to open it.
KeyWrap wrap_key(const Secret<32>& wrapping_key, const Secret<32>& key, ByteView associated = {});

/// Returns nothing if the bytes aren't a wrap, were altered, or belong to another key or other associated
/// data.
std::optional<Secret<32>> unwrap_key(const Secret<32>& wrapping_key, ByteView wrap, ByteView associated = {});

} // namespace velmo
