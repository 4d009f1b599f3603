#pragma once
#include "core/bytes.h"

#include <string>

/// Photos of people and groups: see messenger/photos.h.
namespace velmo::photos {

/// The name of a picture, which follows from its bytes.
std::string id_of(ByteView photo);
/// Whether it is a photo as velmo shows it. Looks at the outside only: whoever decodes it must still be ready
/// for anything.
bool is_usable(ByteView photo);

} // namespace velmo::photos
