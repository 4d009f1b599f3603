#pragma once
#include "platform/files.h"

#include <string>

namespace velmo {

/// What makes a program a part of this user's desktop: its entry in the app menu, with its icon, and an item
/// that opens it when the user signs in. All of them are files of the user's. Every function but the
/// constructor blocks: never on the window's thread.
class ProgramEntries {
public:
    struct Error {
        explicit Error(std::string text) : text(std::move(text)) {}
        Error(const FileError& error) : text(error.text()) {}

        std::string text;
        bool advice = false; ///< it is meant for the user, and says what they have to do first
    };
    template <class T> using Result = std::expected<T, Error>;

    /// The path of the program that runs.
    static std::filesystem::path this_program();

    /// The icon is an SVG file.
    ProgramEntries(std::filesystem::path program, Bytes icon);

    const std::filesystem::path& program() const { return m_program; }

    /// Puts the program into the app menu, or brings its entry up to date, and so its login item if it has
    /// one. What is as it should be isn't touched.
    Result<void> add() const;
    /// Takes all of it away, as far as that works. The error says what is left.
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
