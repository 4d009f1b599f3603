#pragma once
#include "platform/file_io.h"

#include <string>

namespace velmo {

/// Registers a program with this user's desktop: an entry in the app menu with its icon, and an item that
/// starts it when the user signs in. These are all files in the user's folders. Every function except the
/// constructor blocks, so never call them on the window's thread.
class ProgramEntries {
public:
    struct Error {
        explicit Error(std::string text) : text(std::move(text)) {}
        Error(const FileError& error) : text(error.text()) {}

        std::string text;
        bool advice = false; ///< the text is meant for the user and says what to do first
    };
    template <class T> using Result = std::expected<T, Error>;

    /// The path of the running program.
    static std::filesystem::path this_program();

    /// The icon is an SVG file.
    ProgramEntries(std::filesystem::path program, Bytes icon);

    const std::filesystem::path& program() const { return m_program; }

    /// Adds the program to the app menu, or updates its entry and, if there is one, its login item. Files
    /// that are up to date aren't touched.
    Result<void> add() const;
    /// Removes as much of this as possible. The error says what is left.
    Result<void> remove() const;

    bool opens_at_login() const;
    Result<void> open_at_login(bool on) const;

private:
    Result<std::string> command() const;
    Result<std::string> login_item() const;

    std::filesystem::path m_program;
    Bytes m_icon;
};

} // namespace velmo
