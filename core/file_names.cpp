#include "core/file_names.h"

#include "core/clusters.h"
#include "core/text.h"
#include "core/utf8.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

namespace velmo {

namespace {

constexpr std::size_t longest_name = 200; // UTF-16 units
constexpr std::size_t longest_received_name = 200;
constexpr std::size_t longest_folder_name = 100;
constexpr std::size_t longest_name_on_disk = 255; // bytes
constexpr std::size_t longest_extension = 40;

bool is_control(char32_t character) { return character < 0x20 || (character >= 0x7F && character <= 0x9F); }

bool is_forbidden(char32_t character) {
    return is_control(character) || std::u32string_view(U"\"*/:<>?\\|").contains(character);
}

/// Whether the character changes the reading direction of others.
bool turns_text(char32_t character) {
    return character == 0x061C || character == 0x200E || character == 0x200F ||
           (character >= 0x202A && character <= 0x202E) || (character >= 0x2066 && character <= 0x2069);
}

std::string replace_forbidden(std::string_view name) {
    std::string result;
    result.reserve(name.size());
    for (std::size_t position = 0; position < name.size();) {
        const auto start = position;
        const auto character = utf8::next(name, position);
        if (is_forbidden(character))
            result += '-';
        else if (character == 0xFFFD)
            result += "\uFFFD";
        else
            result += name.substr(start, position - start);
    }
    return result;
}

std::string without(std::string_view text, bool (*unwanted)(char32_t)) {
    std::string result;
    for (std::size_t position = 0; position < text.size();) {
        const auto start = position;
        if (!unwanted(utf8::next(text, position)))
            result += text.substr(start, position - start);
    }
    return result;
}

void replace_each(std::string& text, std::string_view characters) {
    for (auto at = text.find_first_of(characters); at != text.npos; at = text.find_first_of(characters, at))
        text[at] = '-';
}

/// A name that begins with a dot is hidden. Spaces between the dots go too, since other systems drop leading
/// ones.
std::string_view without_leading_dots(std::string_view name) {
    return name.substr(std::min(name.find_first_not_of(". "), name.size()));
}

/// The end of the name with its extension, cut between two clusters.
std::string_view last_part(std::string_view name) {
    const auto units = text::byte_to_utf16_offset(name, name.size());
    if (units <= longest_name)
        return name;
    std::size_t start = 0;
    for (std::size_t dropped = 0; dropped < units - longest_name;)
        dropped += utf8::utf16_units(utf8::next(name, start));
    return without_leading_dots(name.substr(text::boundary_from(name, start)));
}

bool is_reserved(std::string stem) {
    static constexpr std::array<std::string_view, 6> devices = {"CON", "PRN",    "AUX",
                                                                "NUL", "CONIN$", "CONOUT$"};
    static constexpr std::array<std::string_view, 13> ports = {"0", "1", "2", "3", "4", "5", "6",
                                                               "7", "8", "9", "¹", "²", "³"};
    std::ranges::transform(stem, stem.begin(),
                           [](char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; });
    if (stem.starts_with("COM") || stem.starts_with("LPT"))
        return std::ranges::find(ports, std::string_view(stem).substr(3)) != ports.end();
    return std::ranges::find(devices, stem) != devices.end();
}

} // namespace

std::string sanitize_file_name(std::string_view name) {
    const auto allowed = replace_forbidden(name);
    // find_last_not_of returns npos for a name of only dots and spaces, and npos + 1 is 0.
    const auto ended = std::string_view(allowed).substr(0, allowed.find_last_not_of(". ") + 1);
    auto kept = last_part(ended);
    kept.remove_prefix(std::min(kept.find_first_not_of(' '), kept.size()));
    return guard_reserved_name(std::string(kept.empty() ? "file" : kept));
}

std::string received_file_name(std::string_view name) {
    name.remove_prefix(name.find_last_of("/\\") + 1); // npos + 1 is 0
    std::string bare = without(name, turns_text);
    replace_each(bare, ":");
    auto kept = text::trim(bare);
    kept.remove_prefix(text::start_of_last_clusters(kept, longest_received_name));
    kept = without_leading_dots(kept);
    return std::string(kept.empty() ? "file" : kept);
}

std::string folder_name(std::string_view person) {
    auto name =
        without(person, [](char32_t character) { return is_control(character) || turns_text(character); });
    replace_each(name, "/:\\");
    name = text::trim(text::clip(without_leading_dots(text::trim(name)), longest_folder_name));
    replace_each(name, "<>\"*?|");
    name.erase(name.find_last_not_of(". ") + 1);
    return guard_reserved_name(std::move(name));
}

std::string numbered_name(const std::string& name, int number) {
    const auto dot = name.rfind('.');
    const bool has_extension = dot != name.npos && dot > 0 && name.size() - dot <= longest_extension;
    const auto stem = std::string_view(name).substr(0, has_extension ? dot : name.npos);
    const auto ending = (number > 0 ? fmt::format(" {}", number) : std::string()) + name.substr(stem.size());
    const auto room = longest_name_on_disk - ending.size();
    std::size_t length = stem.size() <= room ? stem.size() : 0;
    for (auto next = length; length < stem.size() && next <= room; next = text::boundary_from(stem, next + 1))
        length = next;
    return std::string(length > 0 ? stem.substr(0, length) : "file") + ending;
}

std::string shown_file_name(std::string_view name) {
    std::string shown;
    bool is_after_space = false;
    for (std::size_t position = 0; position < name.size();) {
        const auto character = utf8::next(name, position);
        if (turns_text(character))
            continue;
        if (text::is_space(character)) {
            is_after_space = !shown.empty();
            continue;
        }
        if (std::exchange(is_after_space, false))
            shown += ' ';
        utf8::append(shown, character);
    }
    return shown;
}

std::string guard_reserved_name(std::string name) {
    const auto stem = text::trim_end(std::string_view(name).substr(0, name.find('.')));
    if (is_reserved(std::string(stem)))
        name.insert(name.begin(), '_');
    return name;
}

} // namespace velmo
