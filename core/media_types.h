#pragma once
#include <string_view>

namespace velmo {

/// The media type of a file by its extension, such as "image/jpeg"; "application/octet-stream" if it is
/// unknown. Doesn't depend on the desktop's settings, so it is the same on every computer.
std::string_view media_type_of(std::string_view file_name);

} // namespace velmo
