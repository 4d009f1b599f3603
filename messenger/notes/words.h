#pragma once
#include <cstddef>
#include <cstdint>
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

/// Whether commas, dots and the like are words of their own.
enum class Marks : std::uint8_t { InWords, Apart };
std::vector<Word> words_of(std::u16string_view text, Marks marks = Marks::InWords);
std::vector<Words> lines_of(Words words);

inline constexpr auto no_word = std::size_t(-1);

/// Returns for each word of a copy its index in the text here, or `no_word`. Lines may have been changed and
/// moved, but two that are only alike count as different.
std::vector<std::size_t> find_words(Words copy, Words here);
/// The same for words that the writer of a copy has deleted.
std::vector<std::size_t> find_deleted(Words deleted, Words here);

} // namespace velmo::notes
