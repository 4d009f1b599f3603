#pragma once
#include "core/bytes.h"

#include <cstdint>
#include <limits>

/// Makes new pictures out of others, to store and send them. At least as slow as pictures::read.
namespace velmo::pictures {

/// A PNG that fits into a square of this size and shows the picture upright. Empty if the picture can't be
/// read.
Bytes as_png(ByteView picture, int side);
/// A GIF made of an animated GIF, WebP or PNG, fitted into a square. Empty for anything else, and if all
/// frames together have more than `most_pixels` pixels: a hundred million take seconds.
Bytes as_gif(ByteView picture, int side, std::int64_t most_pixels = std::numeric_limits<std::int64_t>::max());

} // namespace velmo::pictures
