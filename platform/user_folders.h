#pragma once
#include <filesystem>

namespace velmo {

/// Where programs store this user's data: $XDG_DATA_HOME, or .local/share in the home folder.
std::filesystem::path user_data_folder();

/// Where programs store this user's settings: $XDG_CONFIG_HOME, or .config in the home folder.
std::filesystem::path user_settings_folder();

/// The user's downloads folder: as set in the desktop, or Downloads in the home folder.
std::filesystem::path user_downloads_folder();

} // namespace velmo
