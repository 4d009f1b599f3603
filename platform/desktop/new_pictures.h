#pragma once
#include "core/bytes.h"

#include <cstdint>
#include <limits>

/// Pictures that velmo makes out of others, to keep and send them. As slow as pictures::read, or slower.
namespace velmo::pictures {

/// A PNG that fits into a square and shows the picture upright. Empty when it can't be read.
Bytes as_png(ByteView picture, int side);
/// A GIF of a GIF, WebP or PNG that moves, within a square. Empty for everything else, and for one that has
/// more pixels than that in all its frames: a hundred million take seconds.
Bytes as_gif(ByteView picture, int side, std::int64_t most_pixels = std::numeric_limits<std::int64_t>::max());

} // namespace velmo::pictures
