#pragma once
#include "core/bytes.h"

#include <optional>

namespace velmo {

class Desktop;

namespace stickers {

/// Converts a picture so that it can be a sticker: at most 1 MiB and 512 pixels. Returns nothing if that
/// isn't possible. Can take several seconds.
std::optional<Bytes> fit(Desktop* desktop, Bytes picture);

/// Converts an animated picture to a GIF for saving. Other pictures stay as they are.
Bytes as_kept_gif(Desktop* desktop, Bytes picture);

/// The small picture that is sent with a GIF; nothing if it can't be made small enough.
std::optional<Bytes> preview_of(Desktop* desktop, ByteView picture);

} // namespace stickers
} // namespace velmo
