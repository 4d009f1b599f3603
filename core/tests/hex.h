#pragma once
#include "core/bytes.h"

#include <charconv>

namespace velmo {

/// The bytes of a text such as "00ff".
inline Bytes hex(std::string_view digits) {
    Bytes bytes(digits.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); ++i)
        std::from_chars(digits.data() + 2 * i, digits.data() + 2 * i + 2, bytes[i], 16);
    return bytes;
}

} // namespace velmo
