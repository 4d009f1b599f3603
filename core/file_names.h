#pragma once
#include <string>
#include <string_view>

namespace velmo {

/// A received file's name in a form that every system takes. A result can still be longer than the 255 bytes
/// that Linux allows: whoever writes the file cuts further.
std::string sanitize_file_name(std::string_view name);

/// The name, with "_" in front when its stem is one that Windows keeps for a device.
std::string guard_reserved_name(std::string name);

} // namespace velmo
