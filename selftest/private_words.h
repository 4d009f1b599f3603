#pragma once
#include <string>
#include <vector>

namespace velmo::selftest {

/// The home folder, the user's names and that of the PC.
const std::vector<std::string>& private_names();

/// The text with "…" in the place of these names, and of folders and addresses.
std::string without_private_words(std::string text, const std::vector<std::string>& names = private_names());

} // namespace velmo::selftest
