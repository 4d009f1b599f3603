#include "core/text.h"

#include "core/clusters.h"
#include "core/utf8.h"
#include "core/verify.h"

#include <simdjson.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>

#include <algorithm>
#include <cstdint>

namespace velmo::text {

namespace {

bool is_line_break(char32_t character) {
    return (character >= 0x0A && character <= 0x0D) || character == 0x85 || character == 0x2028 ||
           character == 0x2029;
}

/// Whether it is a mark on the letter before it, such as an accent.
bool is_mark(char32_t character) {
    return (U_GET_GC_MASK(static_cast<UChar32>(character)) & U_GC_M_MASK) != 0;
}

std::optional<std::string> trimmed_or_none(const std::optional<std::string>& text, std::size_t clusters) {
    if (!text)
        return std::nullopt;
    auto cleaned = clip(trim(*text), clusters);
    return is_blank(cleaned) ? std::nullopt : std::optional(std::move(cleaned));
}

} // namespace

bool is_space(char32_t character) { return u_isUWhiteSpace(static_cast<UChar32>(character)); }

bool is_unspaced(char32_t character) {
    if (character < 0x80)
        return false;
    const auto breaks = u_getIntPropertyValue(static_cast<UChar32>(character), UCHAR_LINE_BREAK);
    return breaks == U_LB_IDEOGRAPHIC || breaks == U_LB_CONDITIONAL_JAPANESE_STARTER ||
           breaks == U_LB_COMPLEX_CONTEXT;
}

bool ends_word(char32_t character) {
    const auto breaks = u_getIntPropertyValue(static_cast<UChar32>(character), UCHAR_LINE_BREAK);
    return breaks == U_LB_INFIX_NUMERIC || breaks == U_LB_EXCLAMATION || breaks == U_LB_CLOSE_PUNCTUATION ||
           breaks == U_LB_CLOSE_PARENTHESIS;
}

bool is_letter_or_digit(char32_t character) {
    const auto code = static_cast<UChar32>(character);
    return u_isUAlphabetic(code) || (U_GET_GC_MASK(code) & U_GC_N_MASK) != 0;
}

std::string_view trim(std::string_view text) {
    std::size_t start = 0;
    for (std::size_t next = 0; start < text.size() && is_space(utf8::next(text, next));)
        start = next;
    return trim_end(text.substr(start));
}

std::string_view trim_end(std::string_view text) {
    std::size_t end = text.size();
    for (std::size_t previous = end; end > 0 && is_space(utf8::take_back(text, previous));)
        end = previous;
    return text.substr(0, end);
}

bool is_blank(std::string_view text) {
    constexpr char32_t empty_braille_cell = 0x2800;
    for (std::size_t position = 0; position < text.size();) {
        const auto character = utf8::next(text, position);
        const auto code = static_cast<UChar32>(character);
        if (!is_space(character) && !u_hasBinaryProperty(code, UCHAR_DEFAULT_IGNORABLE_CODE_POINT) &&
            (U_GET_GC_MASK(code) & (U_GC_CC_MASK | U_GC_CF_MASK)) == 0 && character != empty_braille_cell)
            return false;
    }
    return true;
}

std::string clip(std::string_view text, std::size_t count) {
    return std::string(text.substr(0, end_of_clusters(text, count)));
}

bool longer_than(std::string_view text, std::size_t count) {
    return end_of_clusters(text, count) < text.size();
}

std::string lower(std::string_view text) {
    std::string result;
    if (std::ranges::all_of(text, utf8::is_ascii)) {
        result.resize(text.size());
        std::ranges::transform(text, result.begin(),
                               [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
        return result;
    }
    icu::StringByteSink<std::string> sink(&result, static_cast<std::int32_t>(text.size()));
    UErrorCode status = U_ZERO_ERROR;
    icu::CaseMap::utf8ToLower("", 0, {text.data(), static_cast<std::int32_t>(text.size())}, sink, nullptr,
                              status);
    VERIFY(U_SUCCESS(status));
    return result;
}

bool is_valid_utf8(std::string_view text) { return simdjson::validate_utf8(text.data(), text.size()); }

std::vector<std::string_view> words(std::string_view text, std::size_t count) {
    std::vector<std::string_view> words;
    std::size_t start = 0;
    bool inside = false;
    for (std::size_t position = 0; words.size() < count;) {
        const auto end = position;
        const auto character = position < text.size() ? utf8::next(text, position) : U' ';
        const bool belongs = is_letter_or_digit(character) || (inside && is_mark(character));
        if (inside && !belongs)
            words.push_back(text.substr(start, end - start));
        if (!inside && belongs)
            start = end;
        inside = belongs;
        if (end == text.size())
            break;
    }
    return words;
}

std::pair<std::optional<std::string>, std::optional<std::string>>
trim_clip(const std::optional<std::string>& text, const std::optional<std::string>& emoji) {
    return {trimmed_or_none(text, 128), trimmed_or_none(emoji, 1)};
}

std::vector<std::string_view> lines(std::string_view text) {
    std::vector<std::string_view> lines;
    std::size_t begin = 0;
    for (std::size_t position = 0; position < text.size();) {
        const auto end = position;
        if (!is_line_break(utf8::next(text, position)))
            continue;
        if (end > begin)
            lines.push_back(text.substr(begin, end - begin));
        begin = position;
    }
    if (begin < text.size())
        lines.push_back(text.substr(begin));
    return lines;
}

std::string clean_title(std::string_view title) {
    std::string joined;
    for (const auto line : lines(title))
        (joined += joined.empty() ? "" : " ") += line;
    return is_blank(joined) ? std::string() : clip(trim(joined), 64);
}

std::optional<std::string> emoji_only(std::string_view text) {
    const auto trimmed = trim(text);
    if (trimmed.empty() || longer_than(trimmed, 8))
        return std::nullopt;
    for (std::size_t position = 0; position < trimmed.size();) {
        const auto character = utf8::next(trimmed, position);
        if (character == '\n' || character == '\r' || is_letter_or_digit(character))
            return std::nullopt;
    }
    return std::string(trimmed);
}

std::size_t utf16_to_byte_offset(std::string_view text, std::size_t offset) {
    std::size_t units = 0;
    for (std::size_t position = 0; position < text.size();) {
        const auto start = position;
        units += utf8::utf16_units(utf8::next(text, position));
        if (units > offset)
            return start;
    }
    return text.size();
}

std::size_t byte_to_utf16_offset(std::string_view text, std::size_t offset) {
    std::size_t units = 0;
    for (std::size_t position = 0; position < text.size();) {
        const auto width = utf8::utf16_units(utf8::next(text, position));
        if (position > offset)
            break;
        units += width;
    }
    return units;
}

} // namespace velmo::text
