#pragma once
#include "core/text_op.h"
#include "messenger/notes/same_words.h"

/// What somebody did to a text, by a copy of it without names, and where it belongs in the user's text. All
/// of this only looks at words.
namespace velmo::notes {

/// The index behind the last word of a line.
std::size_t end_of_line(std::span<const Word> words, std::size_t begin);

/// The words that others knew before somebody changed their text.
struct KnownWords {
    std::vector<Word> words;
    std::vector<std::size_t> in_copy; ///< for each of them, the word of the copy; `no_word` if it was deleted
    void add(const Word& word, std::size_t index) {
        words.push_back(word);
        in_copy.push_back(index);
    }
    /// Without those that were deleted.
    KnownWords kept() const;
};
KnownWords known_words(std::u16string_view copy, std::span<const Word> copied, const TextOp& known);
KnownWords known_words(std::u16string_view, std::span<const Word>, TextOp&&) = delete; ///< The words are its.

/// Something that belongs into the user's text.
struct Addition {
    std::size_t at;         ///< in the user's text
    std::size_t begin, end; ///< in the copy
    bool ends_line = false; ///< a line break follows
    bool operator==(const Addition&) const = default;
    /// In one place, they stand in the order of the copy.
    auto order() const { return std::pair(at, begin); }
};
/// Where the new words of a copy belong. `here` names the word of the user's text for each word of the copy.
std::vector<Addition> additions(std::u16string_view text, std::span<const Word> words,
                                std::u16string_view copy, std::span<const Word> copied,
                                std::span<const std::size_t> here, const std::vector<bool>& is_new);

/// Deletes words together with the blanks or the line break that would be left over.
TextOp without_words(std::u16string_view text, std::span<const Word> words,
                     const std::vector<bool>& are_gone);

} // namespace velmo::notes
