#include "platform/desktop/program_entries.h"

#include "core/log.h"
#include "core/try.h"
#include "platform/file_io.h"
#include "platform/user_folders.h"

#include <fmt/format.h>

#include <algorithm>

namespace velmo {

namespace fs = std::filesystem;

namespace {

using Error = ProgramEntries::Error;

fs::path menu_file() { return user_data_folder() / "applications" / "velmo.desktop"; }
fs::path icon_file() { return user_data_folder() / "icons" / "hicolor" / "scalable" / "apps" / "velmo.svg"; }
fs::path login_file() { return user_settings_folder() / "autostart" / "velmo.desktop"; }

std::unexpected<Error> advice(std::string text) {
    Error error(std::move(text));
    error.advice = true;
    return std::unexpected(std::move(error));
}

FileResult<void> write_if_other(const fs::path& file, ByteView content) {
    const auto current = files::read(file);
    if (current && *current && std::ranges::equal(**current, content))
        return {};
    TRY(files::create_private_folder(file.parent_path()));
    TRY(files::replace(file, content));
    log::info("velmo::desktop", "wrote {}", file.native());
    return {};
}

bool is_in_temporary_folder(const fs::path& program) {
    std::error_code unknown;
    const auto folder = fs::weakly_canonical(fs::temp_directory_path(unknown), unknown);
    const auto place = fs::weakly_canonical(program, unknown);
    return !folder.empty() && std::ranges::mismatch(folder, place).in1 == folder.end();
}

/// Whether desktops disagree on how to read this character.
bool is_unsafe(char character) {
    return character == '\\' || static_cast<unsigned char>(character) < ' ' || character == '\x7f';
}

/// Quotes a word of a command for a desktop entry, in which backslashes are interpreted twice.
std::string in_quotes(std::string_view word) {
    std::string text = "\"";
    for (const char character : word) {
        if (character == '"' || character == '`' || character == '$')
            text += R"(\\)";
        if (character == '%')
            text += '%';
        text += character;
    }
    return text + '"';
}

constexpr std::string_view entry = R"([Desktop Entry]
Type=Application
Name=velmo
Comment=Messenger with end-to-end encryption
Exec={}
Icon={}
Terminal=false
Categories=Network;InstantMessaging;
StartupNotify=true
StartupWMClass=velmo
)";

} // namespace

fs::path ProgramEntries::this_program() {
    std::error_code unknown;
    return fs::read_symlink("/proc/self/exe", unknown);
}

ProgramEntries::ProgramEntries(fs::path program, Bytes icon)
    : m_program(std::move(program)), m_icon(std::move(icon)) {}

ProgramEntries::Result<std::string> ProgramEntries::command() const {
    if (is_in_temporary_folder(m_program))
        return advice(
            fmt::format("velmo is running from the temporary folder {}. Move it to another folder first.",
                        fs::temp_directory_path().native()));
    const auto& path = m_program.native();
    if (std::ranges::any_of(path, is_unsafe))
        return advice("The desktop can't open a program from a folder of that name. Rename it first.");
    // Desktops look for the first program of a command before they read "%%" as "%", so a path that contains
    // "%" must not come first.
    return (path.contains('%') ? "env " : "") + in_quotes(path);
}

ProgramEntries::Result<std::string> ProgramEntries::login_item() const {
    return fmt::format(entry, TRY(command()) + " --background", icon_file().native());
}

ProgramEntries::Result<void> ProgramEntries::add() const {
    const auto menu_entry = fmt::format(entry, TRY(command()), icon_file().native());
    TRY(write_if_other(icon_file(), m_icon));
    TRY(write_if_other(menu_file(), bytes_of(menu_entry)));
    if (opens_at_login())
        TRY(write_if_other(login_file(), bytes_of(TRY(login_item()))));
    return {};
}

ProgramEntries::Result<void> ProgramEntries::remove() const {
    std::string left;
    const auto take = [&](const char* what, const fs::path& file) {
        if (const auto removed = files::remove(file); !removed)
            left += fmt::format("{}{}: {}", left.empty() ? "" : "; ", what, removed.error().text());
    };
    take("the menu entry", menu_file());
    take("the login item", login_file());
    take("the icon", icon_file());
    if (!left.empty())
        return std::unexpected(Error(left));
    return {};
}

/// Desktops have their own settings that disable an item without removing it.
bool ProgramEntries::opens_at_login() const {
    const auto content = files::read(login_file());
    if (!content || !*content)
        return false;
    const auto text = text_of(**content);
    return !text.contains("\nHidden=true") && !text.contains("\nX-GNOME-Autostart-enabled=false");
}

ProgramEntries::Result<void> ProgramEntries::open_at_login(bool on) const {
    if (on)
        TRY(write_if_other(login_file(), bytes_of(TRY(login_item()))));
    else
        TRY(files::remove(login_file()));
    return {};
}

} // namespace velmo
