#pragma once
#include "messenger/notes/words.h"

#include <span>
#include <string_view>
#include <vector>

/// Finds out which words of two versions of a note are the same.
namespace velmo::notes {

struct Word {
    std::u16string_view text; ///< including the blanks that follow
    Number number;            ///< its number in the dictionary of both versions
    Number length_at_end = 0; ///< its length with the blanks that somebody left at the end of a line
    enum State : std::uint8_t { New, Known, Deleted, Elsewhere } state = Known;
    bool is_blank = false; ///< an empty line

    bool stands() const { return state == New || state == Known; }
    bool is_break() const { return is_line_break(text); }
    std::u16string_view at_end() const { return text.substr(0, length_at_end); }
};

/// The partner of each word, for both sides. Pairs are in the same order on both sides.
struct Pairs {
    Numbers first, second;

    void join(Number one, Number other) {
        first[one] = other;
        second[other] = one;
    }
};

/// Matches the words that both texts have, then, between those, the words that both or only one side have
/// deleted, and finally the line breaks.
Pairs pair_up(std::span<const Word> first, std::span<const Word> second, const Dictionary& dictionary);

/// Marks rare words that have no partner, but appear elsewhere on the other side: they were moved, or merged
/// in a different order.
void find_moved(const Pairs& pairs, std::span<Word> first, std::span<Word> second,
                const Dictionary& dictionary);

} // namespace velmo::notes
