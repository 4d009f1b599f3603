#pragma once
#include <filesystem>

namespace velmo {

/// Where programs keep this user's data: $XDG_DATA_HOME, or .local/share in the home folder.
std::filesystem::path user_data_folder();

/// Where programs keep this user's settings: $XDG_CONFIG_HOME, or .config in the home folder.
std::filesystem::path user_settings_folder();

} // namespace velmo
