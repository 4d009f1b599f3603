#pragma once
#include "messenger/notes/word_matching.h"

#include <string_view>
#include <unordered_map>
#include <vector>

/// Splits texts into words, to find out what two versions have in common.
namespace velmo::notes {

/// These point into the original text.
using Words = std::vector<std::u16string_view>;

/// Lines: each counts as one word. That is for texts with more words than anybody writes.
enum class Grain : std::uint8_t { Words, Lines };

/// Each with the blanks behind it. A line break is a word of its own, and scripts without spaces are taken by
/// the character.
Words words_of(std::u16string_view text, Grain grain = Grain::Words);
/// The first of them. The text isn't empty.
std::u16string_view first_word(std::u16string_view text, Grain grain = Grain::Words);
std::size_t count_words(std::u16string_view text, Grain grain = Grain::Words);
bool is_line_break(std::u16string_view word);
/// Whether this is such a character.
bool stands_alone(char16_t unit);

/// Without blanks: a word stays the same when somebody writes on behind it.
std::u16string_view bare(std::u16string_view word);
std::u16string_view space_behind(std::u16string_view word);

/// Numbers words, since numbers are quick to compare: the same word always has the same one, whatever blanks
/// stand behind it.
class Dictionary {
public:
    explicit Dictionary(Grain grain = Grain::Words) : grain(grain) {}

    const Grain grain; ///< of its words

    Number operator[](std::u16string_view word) {
        return m_numbers.try_emplace(bare(word), static_cast<Number>(m_numbers.size())).first->second;
    }
    Numbers operator[](const Words& words);
    std::size_t size() const { return m_numbers.size(); }

private:
    /// Differs each time velmo runs, so that nobody can write a text whose words all get into each other's
    /// way.
    struct Hash {
        std::size_t operator()(std::u16string_view word) const;
    };
    std::unordered_map<std::u16string_view, Number, Hash> m_numbers;
};

} // namespace velmo::notes
