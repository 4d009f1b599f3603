#pragma once
#include "core/bytes.h"

#include <algorithm>
#include <optional>
#include <string>

namespace velmo {

/// base64url of RFC 4648 without padding: how all binary values are written as text.
std::string b64url(ByteView bytes);

/// The strict inverse of b64url: accepts only what b64url can produce.
std::optional<Bytes> b64url_decode(std::string_view text);

/// Decodes a value of a known length; returns nothing if the length differs.
template <std::size_t N> std::optional<ByteArray<N>> b64url_array(std::string_view text) {
    auto bytes = b64url_decode(text);
    if (!bytes || bytes->size() != N)
        return std::nullopt;
    ByteArray<N> array;
    std::ranges::copy(*bytes, array.begin());
    return array;
}

} // namespace velmo
