#pragma once
#include "messenger/notes/words.h"

#include <optional>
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

/// What one side has of a word, apart from where it has a partner.
struct Leftover {
    enum Text : std::uint8_t { No, New, Known } text = No; ///< whether and since when it is in the text
    Number deleted = 0;                                    ///< how often it was deleted
};
enum class Side : std::uint8_t { First, Second };
/// Of a rare word that both sides have in different places, the one that counts as moved there. Nothing if
/// each side has its own.
///
/// New words can be the same by chance. `in_company` says that everything next to the second one was found on
/// the other side, too.
std::optional<Side> moved_one(const Leftover& first, const Leftover& second, bool in_company);

/// Marks rare words that have no partner, but appear elsewhere on the other side: they were moved, or merged
/// in a different order.
void find_moved(const Pairs& pairs, std::span<Word> first, std::span<Word> second,
                const Dictionary& dictionary);

} // namespace velmo::notes
