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

/// How the program was started: by its command line and, where that says nothing, by the environment.
struct StartOptions {
    std::optional<std::string> server; ///< its full address; else that of the settings
    std::filesystem::path data_folder;
    std::vector<std::string> steps{}; ///< of a script that drives the window
    Appearance appearance = Appearance::System;
    std::optional<std::filesystem::path> downloads{}; ///< where received files go; else as the account says
    std::optional<std::string> update_url{};          ///< of the document that names the newest version
    bool background = false;                          ///< without taking the user's attention
    bool self_test = false;                           ///< only tries out what velmo needs
    std::string person{};                             ///< named in each title, to tell several velmos apart

    bool scripted() const { return !steps.empty(); }
};

/// The value of a variable, or none.
using Environment = std::function<std::optional<std::string>(const char* name)>;
std::optional<std::string> process_environment(const char* name);

/// Reads the arguments after the program's name. An error is one line for the terminal.
std::expected<StartOptions, std::string> read_options(std::span<const std::string> arguments,
                                                      const Environment& environment = process_environment);

} // namespace velmo
