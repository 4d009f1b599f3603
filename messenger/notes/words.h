#pragma once
#include <cstddef>
#include <string_view>
#include <vector>

namespace velmo::notes {

/// A word of a text, without the blanks around it. In scripts without spaces, each character is one.
struct Word {
    std::u16string_view text;
    std::size_t at;   ///< where it begins
    std::size_t line; ///< the number of its line
    std::size_t end() const { return at + text.size(); }
    bool operator==(const Word&) const = default;
};

std::vector<Word> words_of(std::u16string_view text);

} // namespace velmo::notes
