#pragma once
#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

/// Finds words in another version of a text, where no names of letters tell.
namespace velmo::notes {

/// A word, and what became of it. In scripts without spaces, each character is one.
struct Word {
    std::u16string_view text;
    std::size_t at, end;   ///< where it begins and ends
    std::size_t line;      ///< the number of its line
    bool is_there = true;  ///< otherwise it was deleted
    bool is_known = false; ///< to others
};
using Words = std::span<const Word>;

/// Whether this stands between the words of a line.
bool is_blank(char16_t unit);
std::vector<Word> words_of(std::u16string_view text);
std::vector<Words> lines_of(Words words);

/// Whether a text has all words of another one, wherever they stand.
bool has_words_of(std::u16string_view text, std::u16string_view other);

inline constexpr auto no_word = std::size_t(-1);

/// Returns for each word of a copy its index in the text here, or `no_word`. Lines may have been changed and
/// moved, but two that are only alike count as different.
std::vector<std::size_t> find_words(Words copy, Words here);
/// Returns the words here that the writer of a copy has deleted.
std::vector<Word> find_deleted(Words deleted, Words here);

} // namespace velmo::notes
