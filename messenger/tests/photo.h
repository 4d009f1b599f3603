#pragma once
#include "core/bytes.h"

namespace velmo {

/// A PNG of a single pixel, or the beginning of one with a different size.
inline Bytes png(std::uint8_t side = 1) {
    Bytes png{0x89, 'P', 'N', 'G', '\r', '\n', 0x1a, '\n', 0, 0, 0, 13,
              'I',  'H', 'D', 'R', 0,    0,    0,    side, 0, 0, 0, side};
    png.resize(60);
    return png;
}

} // namespace velmo
