#pragma once
#include <string_view>

namespace velmo {

/// What a file holds, by the ending of its name, such as "image/jpeg"; "application/octet-stream" when
/// nothing is known. The same on every computer, whatever its desktop knows.
std::string_view media_type_of(std::string_view file_name);

} // namespace velmo
