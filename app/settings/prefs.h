#pragma once
#include "platform/file_io.h"

#include <filesystem>
#include <optional>
#include <string>

namespace velmo {

/// The main window's position and size in logical pixels. For a maximised window, those that it returns to.
struct SavedWindow {
    double x = 0;
    double y = 0;
    double w = 0;
    double h = 0;
    bool maximized = false;
    std::optional<std::string> display{};

    bool operator==(const SavedWindow&) const = default;
};

/// Settings of this PC that are stored outside the encrypted account, in desktop.json in the data folder.
/// Must not contain secrets.
struct Prefs {
    /// From older versions, until moved into the account; never written.
    std::optional<std::string> downloads{};
    std::optional<SavedWindow> window{};
    std::optional<std::string> last_chat{};
    std::optional<std::string> dismissed_update{};
    std::optional<std::string> last_call_link{}; ///< from older versions, until moved into the account
    std::optional<double> sidebar{};             ///< width in logical pixels
    std::optional<std::string> server_host{};    ///< as the user typed it
    bool quit_on_close = false;
    std::optional<std::string> auto_lock{}; ///< from older versions, until moved into the account
    bool off_this_pc = false;               ///< the user removed velmo from the app menu

    bool operator==(const Prefs&) const = default;
};

namespace prefs {

/// Returns default settings if the file is missing or can't be read completely.
Prefs load(const std::filesystem::path& folder);

/// Blocks until the file is safely on disk.
FileResult<void> save(const Prefs& prefs, const std::filesystem::path& folder);

} // namespace prefs
} // namespace velmo
