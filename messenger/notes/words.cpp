#include "messenger/notes/words.h"

#include <unicode/uchar.h>

#include <random>

namespace velmo::notes {
namespace {

/// Asking ICU would take longer.
bool is_blank(char16_t unit) {
    return unit < 0x80 ? unit == ' ' || (unit >= '\t' && unit <= '\r')
                       : !stands_alone(unit) && u_isUWhiteSpace(unit);
}

} // namespace

bool stands_alone(char16_t unit) { return unit >= 0x3040 && unit < 0xa000; }

std::u16string_view first_word(std::u16string_view text, Grain grain) {
    if (grain == Grain::Lines)
        return text.substr(0, is_line_break(text) ? text.find_first_not_of(u'\n') : text.find(u'\n'));
    if (is_line_break(text))
        return text.substr(0, 1);
    std::size_t length = 0;
    while (length < text.size() && !is_blank(text[length]) &&
           (length == 0 || !(stands_alone(text[length - 1]) || stands_alone(text[length]))))
        ++length;
    while (length < text.size() && is_blank(text[length]) && text[length] != u'\n')
        ++length;
    return text.substr(0, length);
}

std::size_t count_words(std::u16string_view text, Grain grain) {
    std::size_t count = 0;
    for (; !text.empty(); ++count)
        text.remove_prefix(first_word(text, grain).size());
    return count;
}

Words words_of(std::u16string_view text, Grain grain) {
    Words words;
    words.reserve(count_words(text, grain));
    for (; !text.empty(); text.remove_prefix(words.back().size()))
        words.push_back(first_word(text, grain));
    return words;
}

bool is_line_break(std::u16string_view word) { return word.starts_with(u'\n'); }

std::u16string_view bare(std::u16string_view word) {
    while (!word.empty() && is_blank(word.back()) && !is_line_break(word))
        word.remove_suffix(1);
    return word;
}
std::u16string_view space_behind(std::u16string_view word) { return word.substr(bare(word).size()); }

Numbers Dictionary::operator[](const Words& words) {
    Numbers numbers;
    numbers.reserve(words.size());
    for (const auto word : words)
        numbers.push_back((*this)[word]);
    return numbers;
}

std::size_t Dictionary::Hash::operator()(std::u16string_view word) const {
    static const std::uint64_t factor =
        (std::uint64_t(std::random_device()()) << 32 | std::random_device()()) | 1;
    std::uint64_t hash = 0;
    for (const auto unit : word)
        hash = (hash + unit + 1) * factor;
    return hash;
}

} // namespace velmo::notes
