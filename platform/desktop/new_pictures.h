#pragma once
#include "core/bytes.h"

/// Pictures that velmo makes out of others, to keep and send them. As slow as pictures::read, or slower.
namespace velmo::pictures {

/// A PNG that fits into a square and shows the picture upright. Empty when it can't be read.
Bytes as_png(ByteView picture, int side);
/// A GIF of a GIF, WebP or PNG that moves, within a square. Empty for everything else.
Bytes as_gif(ByteView picture, int side);

} // namespace velmo::pictures
