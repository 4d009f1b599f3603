#pragma once
#include "core/bytes.h"

#include <optional>
#include <string_view>

namespace velmo::stickers {

/// The type and size of a picture according to its own bytes, whatever anybody says about it.
struct PictureInfo {
    std::string_view mime; ///< "image/png", "image/jpeg", "image/gif" or "image/webp"
    int width = 0;
    int height = 0;
    bool animated = false;
};
/// Returns nothing for other types.
std::optional<PictureInfo> look_at(ByteView picture);

} // namespace velmo::stickers
