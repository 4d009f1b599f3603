#include "platform/user_folders.h"

#include <cstdlib>
#include <pwd.h>
#include <unistd.h>

namespace velmo {

namespace fs = std::filesystem;

namespace {

/// The folder that a variable names. A relative one would mean another place in every working folder.
fs::path folder_in(const char* variable) {
    const char* value = std::getenv(variable);
    fs::path folder = value ? value : "";
    return folder.is_absolute() ? folder : fs::path();
}

fs::path home_folder() {
    if (auto home = folder_in("HOME"); !home.empty())
        return home;
    const auto* user = ::getpwuid(::getuid());
    return user ? user->pw_dir : "/";
}

} // namespace

fs::path user_data_folder() {
    auto folder = folder_in("XDG_DATA_HOME");
    return folder.empty() ? home_folder() / ".local" / "share" : folder;
}

fs::path user_settings_folder() {
    auto folder = folder_in("XDG_CONFIG_HOME");
    return folder.empty() ? home_folder() / ".config" : folder;
}

} // namespace velmo
