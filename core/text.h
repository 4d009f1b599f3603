#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

/// Text rules that must give the same result on every device. Texts are UTF-8; invalid bytes are read as
/// U+FFFD. A cluster is what a reader sees as one character (an extended grapheme cluster).
namespace velmo::text {

/// White space of any script, by Unicode's definition.
bool is_space(char32_t character);
bool is_letter_or_digit(char32_t character);
/// Whether its script has no spaces between words, such as Chinese, Japanese and Thai.
bool is_unspaced(char32_t character);
/// Whether it stands right behind a word, like a dot.
bool ends_word(char32_t character);

/// Removes white space (as defined by Unicode) at both ends.
std::string_view trim(std::string_view text);
std::string_view trim_end(std::string_view text);
/// Whether nothing of a text can be seen. A name may consist of a single pasted mark that only sets its
/// direction.
bool is_blank(std::string_view text);
/// The first `count` clusters of a text.
std::string clip(std::string_view text, std::size_t count);
/// Whether the text has more than `count` clusters; reads no further than needed.
bool longer_than(std::string_view text, std::size_t count);
/// Full Unicode lower case, independent of the language.
std::string lower(std::string_view text);
bool is_valid_utf8(std::string_view text);
/// The words of a text: runs of letters and digits with their marks. Returns the first `count`.
std::vector<std::string_view> words(std::string_view text, std::size_t count);

/// The lines of a text that aren't empty, unchanged.
std::vector<std::string_view> lines(std::string_view text);

/// The text and the emoji of a status, each cleaned; nothing where nothing is left.
std::pair<std::optional<std::string>, std::optional<std::string>>
trim_clip(const std::optional<std::string>& text, const std::optional<std::string>& emoji);

/// The title of a sticker set as one short line; may be empty.
std::string clean_title(std::string_view title);
/// The trimmed text if it consists of a few symbols without letters or digits.
std::optional<std::string> emoji_only(std::string_view text);

/// Convert positions between UTF-8 bytes and UTF-16 units. A position inside a character moves to that
/// character's start.
std::size_t utf16_to_byte_offset(std::string_view text, std::size_t offset);
std::size_t byte_to_utf16_offset(std::string_view text, std::size_t offset);

} // namespace velmo::text
