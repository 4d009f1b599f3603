#pragma once
#include "messenger/notes/word_matching.h"

#include <string_view>
#include <unordered_map>
#include <vector>

/// Splits texts into words, in order to find out what two versions have in common.
namespace velmo::notes {

/// These point into the original text.
using Words = std::vector<std::u16string_view>;

/// Whether to split texts into words, or into whole lines that count as words: a text may have more words
/// than anybody writes.
enum class Grain : std::uint8_t { Words, Lines };

/// Each word includes the blanks that follow it. A line break is a word of its own, and in scripts without
/// spaces, each character is one.
Words words_of(std::u16string_view text, Grain grain = Grain::Words);
/// The first word of a text that isn't empty.
std::u16string_view first_word(std::u16string_view text, Grain grain = Grain::Words);
std::size_t count_words(std::u16string_view text, Grain grain = Grain::Words);
bool is_line_break(std::u16string_view word);
/// Whether this character belongs to a script without spaces.
bool stands_alone(char16_t unit);

/// The word without blanks, which stays the same when somebody continues to write after it.
std::u16string_view bare(std::u16string_view word);
std::u16string_view space_behind(std::u16string_view word);

/// Gives each word a number, because numbers can be compared quickly. Blanks after a word make no difference.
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
    /// Differs each time velmo runs. Otherwise, somebody could write a text whose words all have the same
    /// hash, which would be slow.
    struct Hash {
        std::size_t operator()(std::u16string_view word) const;
    };
    std::unordered_map<std::u16string_view, Number, Hash> m_numbers;
};

} // namespace velmo::notes
