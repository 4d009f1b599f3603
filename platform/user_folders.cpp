/*
 * Finds folders of the current user from the environment, with fixed places in the home folder as
 * the fallback. The downloads folder takes one more step: a settings file is read line by line,
 * and an absolute path set there wins over the default. Nothing is cached, so a changed
 * environment or file counts from the next call on.
 */
#include "platform/user_folders.h"

#include <cstdlib>
#include <fstream>
#include <optional>
#include <pwd.h>
#include <string>
#include <unistd.h>

namespace velmo {

namespace fs = std::filesystem;

namespace {

/// The folder named by an environment variable. Relative paths are ignored, since they would depend on the
/// working folder.
fs::path folder_in(const char* variable) {
    const char* value = std::getenv(variable);
    fs::path folder = value ? value : "";
    return folder.is_absolute() ? folder : fs::path();
}

fs::path home_folder() {
    if (auto home = folder_in("HOME"); !home.empty())
        return home;
    // The user database helps when HOME is unset, empty or relative; the root is the last resort.
    const auto* user = ::getpwuid(::getuid());
    return user ? user->pw_dir : "/";
}

/// The value of a line such as XDG_DOWNLOAD_DIR="$HOME/Downloads", as a shell would read it.
std::optional<fs::path> folder_on(std::string_view line) {
    constexpr std::string_view name = "XDG_DOWNLOAD_DIR=\"";
    constexpr std::string_view home = "$HOME";
    // A line of blanks has no such character, and min turns npos into its length.
    line.remove_prefix(std::min(line.find_first_not_of(" \t"), line.size()));
    if (!line.starts_with(name))
        return std::nullopt;
    line.remove_prefix(name.size());
    const bool in_home = line.starts_with(home);
    if (in_home)
        line.remove_prefix(home.size());
    std::string path;
    for (std::size_t i = 0; i < line.size() && line[i] != '"'; ++i) {
        // A backslash is skipped and the character after it is taken as it is, so an escaped quote
        // doesn't end the value.
        i += line[i] == '\\' && i + 1 < line.size();
        path += line[i];
    }
    if (in_home)
        path.insert(0, home_folder());
    return fs::path(path).is_absolute() ? std::optional(path) : std::nullopt;
}

} // namespace

fs::path user_downloads_folder() {
    std::optional<fs::path> folder;
    std::ifstream file(user_settings_folder() / "user-dirs.dirs");
    // A later line overrides an earlier one, as in a shell.
    for (std::string line; std::getline(file, line);)
        if (auto found = folder_on(line))
            folder = std::move(found);
    return folder.value_or(home_folder() / "Downloads");
}

fs::path user_data_folder() {
    auto folder = folder_in("XDG_DATA_HOME");
    return folder.empty() ? home_folder() / ".local" / "share" : folder;
}

fs::path user_settings_folder() {
    auto folder = folder_in("XDG_CONFIG_HOME");
    return folder.empty() ? home_folder() / ".config" : folder;
}

} // namespace velmo
