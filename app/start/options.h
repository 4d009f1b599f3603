#pragma once
#include <expected>
#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace velmo {

enum class Appearance { System, Light, Dark };

/// The options velmo was started with. The command line takes precedence over the environment.
struct StartOptions {
    std::optional<std::string> server; ///< full address; the one in the settings if not given
    std::filesystem::path data_folder;
    std::vector<std::string> steps{}; ///< script steps that drive the window
    Appearance appearance = Appearance::System;
    /// Where received files go; if not given, the account's settings decide.
    std::optional<std::filesystem::path> downloads{};
    std::optional<std::string> update_url{}; ///< address of the document that names the newest version
    bool background = false;                 ///< starts without drawing the user's attention
    bool self_test = false;                  ///< only checks whether everything velmo needs works
    std::string person{};                    ///< shown in window titles, to tell several running velmos apart

    bool scripted() const { return !steps.empty(); }
};

/// Returns the value of an environment variable, if it is set.
using Environment = std::function<std::optional<std::string>(const char* name)>;
std::optional<std::string> process_environment(const char* name);

/// Parses the arguments after the program's name. An error is a single line for the terminal.
std::expected<StartOptions, std::string> read_options(std::span<const std::string> arguments,
                                                      const Environment& environment = process_environment);

} // namespace velmo
