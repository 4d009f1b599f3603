#pragma once
#include "messenger/notes/words.h"

#include <span>
#include <string_view>
#include <utility>
#include <vector>

/// Which words of two versions of a note are the same.
namespace velmo::notes {

struct Word {
    std::u16string_view text; ///< with the blanks behind it
    Number number;            ///< in the dictionary of both versions
    Number length_at_end = 0; ///< with the blanks that somebody left there where a line ends
    enum State : std::uint8_t { New, Known, Deleted, Elsewhere } state = Known;
    bool is_blank = false; ///< a line break with nothing in front of it

    bool stands() const { return state == New || state == Known; }
    bool is_break() const { return is_line_break(text); }
    std::u16string_view at_end() const { return text.substr(0, length_at_end); }
};

/// For each word of one side its partner on the other, and back. They are in the same order on both.
struct Pairs {
    Numbers first, second;

    void join(Number one, Number other) {
        first[one] = other;
        second[other] = one;
    }
    void part(Number one) { second[std::exchange(first[one], none)] = none; }
};

/// First the words that stand in both texts, then between these the words that both have deleted, the line
/// breaks, and what only one side has deleted.
Pairs pair_up(std::span<const Word> first, std::span<const Word> second, const Dictionary& dictionary);

/// A word that is rare and stands elsewhere on the other side was moved there, or merged in another order.
void find_moved(const Pairs& pairs, std::span<Word> first, std::span<Word> second,
                const Dictionary& dictionary);

} // namespace velmo::notes
