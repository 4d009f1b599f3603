#pragma once
#include "core/secret.h"

#include <optional>

namespace velmo {

/// A 32-byte key encrypted under another one (AES-256-GCM): a fresh nonce, the ciphertext, the tag.
using KeyWrap = ByteArray<12 + 32 + 16>;

/// The associated data isn't kept in the wrap, but must be the same when it is opened.
KeyWrap wrap_key(const Secret<32>& wrapping_key, const Secret<32>& key, ByteView associated = {});

/// None when the bytes are no wrap, were changed, or belong to another key or other associated data.
std::optional<Secret<32>> unwrap_key(const Secret<32>& wrapping_key, ByteView wrap, ByteView associated = {});

} // namespace velmo
