#pragma once
#include "core/bytes.h"

#include <optional>

namespace velmo {

class Desktop;

namespace stickers {

/// The picture as a sticker may be: no larger than 1 MiB and 512 pixels. None when it can't be made so. Takes
/// up to some seconds.
std::optional<Bytes> fit(Desktop* desktop, Bytes picture);

/// What a picture that moves becomes to be kept: a GIF. Others stay as they are.
Bytes as_kept_gif(Desktop* desktop, Bytes picture);

/// The small picture that goes along with a GIF. None when it can't be made small enough.
std::optional<Bytes> preview_of(Desktop* desktop, ByteView picture);

} // namespace stickers
} // namespace velmo
