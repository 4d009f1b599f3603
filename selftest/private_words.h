#pragma once
#include <string>
#include <vector>

namespace velmo::selftest {

/// The home folder, and the names of the user and the PC.
const std::vector<std::string>& private_names();

/// Replaces these names, and any folders and addresses, with "…".
std::string without_private_words(std::string text, const std::vector<std::string>& names = private_names());

} // namespace velmo::selftest
