#pragma once
#include "core/bytes.h"

#include <optional>
#include <string>
#include <string_view>

/// Photos of people and groups: see messenger/photos.h.
namespace velmo::photos {

/// The name of a picture, which follows from its bytes.
std::string id_of(ByteView photo);
/// Whether it is a photo as velmo shows it. Looks at the outside only: whoever decodes it must still be ready
/// for anything.
bool is_usable(ByteView photo);

/// The photo of that name which an envelope carries. None when it isn't that one, or not usable.
std::optional<Bytes> named(std::string_view id, const std::optional<std::string>& carried);

} // namespace velmo::photos
