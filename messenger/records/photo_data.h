#pragma once
#include "core/bytes.h"

#include <optional>
#include <string>
#include <string_view>

/// Photos of people and groups: see messenger/photos.h.
namespace velmo::photos {

/// The id of a picture, computed from its bytes.
std::string id_of(ByteView photo);
/// Whether velmo accepts this as a photo. Only checks the format's structure, so decoding it still requires
/// care.
bool is_usable(ByteView photo);

/// The photo with this id, if the envelope contains it and it is acceptable.
std::optional<Bytes> named(std::string_view id, const std::optional<std::string>& carried);

} // namespace velmo::photos
