#pragma once
#include <unicode/utf8.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

/// Reads and writes UTF-8 character by character. Invalid bytes are read as U+FFFD.
namespace velmo::utf8 {

/// Reads the character at `position`, which must lie inside the text, and advances past it.
inline char32_t next(std::string_view text, std::size_t& position) {
    UChar32 character = 0;
    U8_NEXT_OR_FFFD(text, position, text.size(), character); // NOLINT(bugprone-inc-dec-in-conditions)
    return static_cast<char32_t>(character);
}

/// Reads the character before `position`, which can't be 0, and moves back to its start.
inline char32_t take_back(std::string_view text, std::size_t& position) {
    const auto* bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    const auto start = position - std::min<std::size_t>(position, U8_MAX_LENGTH);
    auto within = static_cast<std::int32_t>(position - start);
    UChar32 character = 0;
    U8_PREV_OR_FFFD(bytes + start, 0, within, character);
    position = start + static_cast<std::size_t>(within);
    return static_cast<char32_t>(character);
}

/// Appends a character, which must not be half of a surrogate pair.
inline void append(std::string& text, char32_t character) {
    char bytes[U8_MAX_LENGTH];
    std::size_t length = 0;
    U8_APPEND_UNSAFE(bytes, length, character);
    text.append(bytes, length);
}

inline bool is_ascii(char byte) { return static_cast<signed char>(byte) >= 0; }

inline std::size_t utf16_units(char32_t character) { return character > 0xFFFF ? 2 : 1; }

} // namespace velmo::utf8
