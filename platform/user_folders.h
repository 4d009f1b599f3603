#pragma once
#include <filesystem>

namespace velmo {

/// Where programs keep this user's data: $XDG_DATA_HOME, or .local/share in the home folder.
std::filesystem::path user_data_folder();

} // namespace velmo
