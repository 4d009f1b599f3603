#include "messenger/notes/deleted_words.h"

#include "core/text.h"

#include <algorithm>
#include <ranges>

namespace velmo::notes {

LetterNames letters_of(const SharedText& text, const LetterNames& there, Words words,
                       const LetterNames& blanks) {
    const std::u16string_view units = text.units();
    const auto names = text.letter_names();
    std::vector<bool> are_gone(units.size());
    const auto remove = [&](std::size_t begin, std::size_t end) {
        std::fill(are_gone.begin() + static_cast<std::ptrdiff_t>(begin),
                  are_gone.begin() + static_cast<std::ptrdiff_t>(end), true);
    };
    for (const auto& word : words) {
        auto begin = word.at, end = word.end;
        while (begin > 0 && is_blank(units[begin - 1]))
            --begin;
        if (begin == 0 || units[begin - 1] == '\n')
            for (begin = word.at; end < units.size() && is_blank(units[end]); ++end)
                ;
        remove(begin, end);
    }
    const auto is_left = [&](std::size_t at) {
        return !are_gone[at] && !text::is_space(units[at]) && there.contains(names[at]);
    };
    for (std::size_t begin = 0, end = 0; begin < units.size(); begin = end) {
        end = std::min(units.find(u'\n', begin), units.size() - 1) + 1;
        const bool breaks_before = units[end - 1] != '\n' && begin > 0;
        const auto line = std::views::iota(begin, end);
        if (std::ranges::any_of(line, [&](std::size_t at) { return are_gone[at]; }) &&
            std::ranges::none_of(line, is_left))
            remove(begin - breaks_before, end);
    }
    for (std::size_t begin = 0, end = 0; begin < units.size() && !blanks.empty(); begin = end + 1) {
        for (end = begin; end < units.size() && !are_gone[end] && text::is_space(units[end]) &&
                          blanks.contains(names[end]);
             ++end)
            ;
        if ((begin == 0 || are_gone[begin - 1]) && (end == units.size() || are_gone[end]))
            remove(begin, end);
    }
    std::vector<LetterRange> letters;
    for (std::size_t at = 0; at < units.size(); ++at)
        if (are_gone[at])
            letters.push_back({names[at], names[at].count + 1});
    return LetterNames(std::move(letters));
}

} // namespace velmo::notes
