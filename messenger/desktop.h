#pragma once
#include "core/bytes.h"

namespace velmo {

/// What the messenger needs from the desktop it runs on. The program provides it along with the account; it
/// is called on the messenger's own threads.
class Desktop {
public:
    virtual ~Desktop() = default;

    /// A small JPEG that fits into a square and shows the picture upright. Empty if the data can't be read as
    /// a picture.
    virtual Bytes small_picture(ByteView picture, int side, int quality) = 0;

    /// Converts a picture into a sticker or a saved GIF that fits into a square: a PNG, or a GIF if it is
    /// animated. Empty if that isn't possible.
    virtual Bytes still_picture(ByteView picture, int side) = 0;
    virtual Bytes moving_picture(ByteView picture, int side) = 0;

    /// Whether files are being transferred. The computer should stay awake meanwhile; its screen may turn
    /// off.
    virtual void stay_awake(bool on) = 0;
};

} // namespace velmo
