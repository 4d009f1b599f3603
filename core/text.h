#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// Rules for texts that must come out the same on every device. Texts are UTF-8; what isn't valid is read as
/// U+FFFD. A cluster is what a reader takes for one character (an extended grapheme cluster).
namespace velmo::text {

/// By the properties that Unicode gives it, in any script.
bool is_space(char32_t character);
bool is_letter_or_digit(char32_t character);

/// Without white space (the Unicode property) at both ends.
std::string_view trim(std::string_view text);
std::string_view trim_end(std::string_view text);
/// The first clusters of a text, at most count.
std::string clip(std::string_view text, std::size_t count);
/// Whether the text has more clusters than that, without walking further than needed.
bool longer_than(std::string_view text, std::size_t count);
/// Full Unicode lower case, independent of any language.
std::string lower(std::string_view text);
bool is_valid_utf8(std::string_view text);
/// The runs of letters and digits in a text, with the marks on them: the first ones, at most count.
std::vector<std::string_view> words(std::string_view text, std::size_t count);

/// The lines of a text that aren't empty, as they stand.
std::vector<std::string_view> lines(std::string_view text);

/// The text and the emoji of a status, each cleaned; none when nothing is left.
std::pair<std::optional<std::string>, std::optional<std::string>>
trim_clip(const std::optional<std::string>& text, const std::optional<std::string>& emoji);

/// The title of a sticker set as one short line; may be empty.
std::string clean_title(std::string_view title);
/// The trimmed text when it is a few symbols without letters or digits.
std::optional<std::string> emoji_only(std::string_view text);

/// Positions between UTF-8 bytes and UTF-16 units. One inside a character moves to that character's start.
std::size_t utf16_to_byte_offset(std::string_view text, std::size_t offset);
std::size_t byte_to_utf16_offset(std::string_view text, std::size_t offset);

} // namespace velmo::text
