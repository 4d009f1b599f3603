#pragma once
#include <string>
#include <string_view>

namespace velmo {

/// A received file's name in a form that every system takes. A result can still be longer than the 255 bytes
/// that Linux allows: numbered_name() cuts further.
std::string sanitize_file_name(std::string_view name);

/// The bare name that somebody gave a file: without the folders of their computer, and never hidden or empty.
/// Whoever writes the file also makes it safe, by the function above.
std::string received_file_name(std::string_view name);

/// The n-th name to try for a file, such as "photo 2.jpg"; the first is its own. Never longer than Linux
/// allows.
std::string numbered_name(const std::string& name, int number = 0);

/// The name as it may be shown, on one line. Somebody may have put marks into it that turn its end around, so
/// that a program looks like a picture: those are left out.
std::string shown_file_name(std::string_view name);

/// A folder's name made from that of a person; empty when nothing of it can stand in one.
std::string folder_name(std::string_view person);

/// The name, with "_" in front when its stem is one that Windows keeps for a device.
std::string guard_reserved_name(std::string name);

} // namespace velmo
