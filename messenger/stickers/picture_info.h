#pragma once
#include "core/bytes.h"

#include <optional>
#include <string_view>

namespace velmo::stickers {

/// What a picture is, by its first bytes and not by what anybody says of it.
struct PictureInfo {
    std::string_view mime; ///< "image/png", "image/jpeg", "image/gif" or "image/webp"
    int width = 0;
    int height = 0;
    bool animated = false;
};
/// None for everything else.
std::optional<PictureInfo> look_at(ByteView picture);

} // namespace velmo::stickers
