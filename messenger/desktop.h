#pragma once
#include "core/bytes.h"

namespace velmo {

/// What the messenger needs of the desktop that it runs on. The program hands it over with the account; the
/// messenger's own threads call it.
class Desktop {
public:
    virtual ~Desktop() = default;

    /// A small JPEG that shows a picture upright and fits into a square. Empty for everything that can't be
    /// read as a picture.
    virtual Bytes small_picture(ByteView picture, int side, int quality) = 0;

    /// What a picture becomes as a sticker or a saved GIF: a PNG, or a GIF of one that moves. Both fit into a
    /// square. Empty when that can't be made.
    virtual Bytes still_picture(ByteView picture, int side) = 0;
    virtual Bytes moving_picture(ByteView picture, int side) = 0;

    /// Whether files are on their way. The computer shouldn't fall asleep meanwhile; its screen may.
    virtual void stay_awake(bool on) = 0;
};

} // namespace velmo
