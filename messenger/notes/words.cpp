#include "messenger/notes/words.h"

#include <unicode/uchar.h>

namespace velmo::notes {
namespace {

/// Whether this character belongs to a script without spaces.
bool stands_alone(char16_t unit) { return unit >= 0x3040 && unit < 0xa000; }

/// Asking ICU would take longer.
bool is_blank(char16_t unit) {
    return unit < 0x80 ? unit == ' ' || (unit >= '\t' && unit <= '\r')
                       : !stands_alone(unit) && u_isUWhiteSpace(unit);
}

} // namespace

std::vector<Word> words_of(std::u16string_view text) {
    std::vector<Word> words;
    std::size_t line = 0;
    for (std::size_t at = 0; at < text.size();) {
        if (is_blank(text[at])) {
            line += text[at++] == '\n';
            continue;
        }
        auto end = at + 1;
        while (end < text.size() && !is_blank(text[end]) && !stands_alone(text[end - 1]) &&
               !stands_alone(text[end]))
            ++end;
        words.push_back({text.substr(at, end - at), at, line});
        at = end;
    }
    return words;
}

} // namespace velmo::notes
