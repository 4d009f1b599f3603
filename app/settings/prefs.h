#pragma once
#include "platform/files.h"

#include <filesystem>
#include <optional>
#include <string>

namespace velmo {

/// Where the main window was, in logical pixels. Not the maximised size, but the one it goes back to.
struct SavedWindow {
    double x = 0;
    double y = 0;
    double w = 0;
    double h = 0;
    bool maximized = false;
    std::optional<std::string> display{};

    bool operator==(const SavedWindow&) const = default;
};

/// What this PC remembers outside the encrypted account: desktop.json in the data folder. None of it may be a
/// secret.
struct Prefs {
    std::optional<std::string> downloads{}; ///< until the account takes it over; only read
    std::optional<SavedWindow> window{};
    std::optional<std::string> last_chat{};
    std::optional<std::string> dismissed_update{};
    std::optional<std::string> last_call_link{}; ///< until the account takes it over
    std::optional<double> sidebar{};             ///< its width
    std::optional<std::string> server_host{};    ///< as the user typed it
    bool quit_on_close = false;
    std::optional<std::string> auto_lock{}; ///< until the account takes it over
    bool off_this_pc = false;               ///< taken out of the list of programs

    bool operator==(const Prefs&) const = default;
};

namespace prefs {

/// A file that is missing or can't be read in full counts as one without settings.
Prefs load(const std::filesystem::path& folder);

/// Blocks until the file is safely on disk.
FileResult<void> save(const Prefs& prefs, const std::filesystem::path& folder);

} // namespace prefs
} // namespace velmo
