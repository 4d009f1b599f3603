#pragma once
#include <filesystem>

namespace velmo {

/// Where programs keep this user's data: $XDG_DATA_HOME, or .local/share in the home folder.
std::filesystem::path user_data_folder();

/// Where programs keep this user's settings: $XDG_CONFIG_HOME, or .config in the home folder.
std::filesystem::path user_settings_folder();

/// Where this user's downloads go: as the desktop has it, or Downloads in the home folder.
std::filesystem::path user_downloads_folder();

} // namespace velmo
