#pragma once
#include <cstddef>
#include <string_view>
#include <vector>

/// Splits texts into words, to find out what two versions have in common.
namespace velmo::notes {

/// These point into the original text.
using Words = std::vector<std::u16string_view>;

/// Each with the blanks behind it. A line break is a word of its own, and scripts without spaces are taken by
/// the character.
Words words_of(std::u16string_view text);
bool is_line_break(std::u16string_view word);
/// Whether this is such a character.
bool stands_alone(char16_t unit);

/// Without blanks: a word stays the same when somebody writes on behind it.
std::u16string_view bare(std::u16string_view word);
Words bare(Words words);
std::u16string_view space_behind(std::u16string_view word);

inline constexpr std::size_t none = std::size_t(-1);
/// For each word of `from`, the index of the same word in `to`, or `none`. The matches are in the same order
/// in both texts.
std::vector<std::size_t> partners(const Words& from, const Words& to);
/// The same for anything that has small numbers.
using Numbers = std::vector<std::size_t>;
std::vector<std::size_t> partners(const Numbers& from, const Numbers& to);

} // namespace velmo::notes
