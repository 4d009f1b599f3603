#pragma once
#include <string>
#include <string_view>

namespace velmo {

/// Turns the name of a received file into one that every system accepts. The result can still exceed the 255
/// bytes that Linux allows; numbered_name() cuts it further.
std::string sanitize_file_name(std::string_view name);

/// The bare name of a received file: without the sender's folders, and never hidden or empty. Before writing
/// the file, also pass it through sanitize_file_name().
std::string received_file_name(std::string_view name);

/// The name to try after `number` others were taken, such as "photo 2.jpg"; the first is the name itself.
/// Never longer than Linux allows.
std::string numbered_name(const std::string& name, int number = 0);

/// The name as it is safe to display, on one line. Characters that reverse the reading direction are left
/// out: they can make a program look like a picture.
std::string shown_file_name(std::string_view name);

/// A folder name made from a person's name; empty if none of its characters can be used.
std::string folder_name(std::string_view person);

/// Puts "_" in front of a name whose stem Windows reserves for a device.
std::string guard_reserved_name(std::string name);

} // namespace velmo
