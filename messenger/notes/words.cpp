#include "messenger/notes/words.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <unordered_map>
#include <utility>

namespace velmo::notes {
namespace {

/// Finds partners as people see them: first the words that stand only once on either side, then between those
/// the same again, and last as many as keep their order.
class Matching {
public:
    Matching(const Words& from, const Words& to) : m_from(from), m_to(to), m_found(from.size(), none) {
        match({0, from.size(), 0, to.size()}, 0);
    }
    std::vector<std::size_t> take() { return std::move(m_found); }

private:
    struct Part {
        std::size_t row, last_row, column,
            last_column; ///< rows are words of `from`; both end before the last
        bool is_empty() const { return row == last_row || column == last_column; }
    };
    struct Pair {
        std::size_t row, column;
    };
    /// What a note that somebody wrote to be slow may cost.
    static constexpr int deepest = 30, most_steps = 2000;

    void match(Part part, int depth);
    std::vector<Pair> landmarks(const Part& part) const;
    void match_step_by_step(const Part& part);

    const Words& m_from;
    const Words& m_to;
    std::vector<std::size_t> m_found;
};

void Matching::match(Part part, int depth) {
    while (!part.is_empty() && m_from[part.row] == m_to[part.column])
        m_found[part.row++] = part.column++;
    while (!part.is_empty() && m_from[part.last_row - 1] == m_to[part.last_column - 1])
        m_found[--part.last_row] = --part.last_column;
    if (part.is_empty())
        return;
    const auto found = depth < deepest ? landmarks(part) : std::vector<Pair>();
    if (found.empty())
        return match_step_by_step(part);
    for (const auto& [row, column] : found) {
        match({part.row, row, part.column, column}, depth + 1);
        m_found[row] = column;
        part.row = row + 1;
        part.column = column + 1;
    }
    match(part, depth + 1);
}

/// Words that stand once on either side, as many as keep their order.
std::vector<Matching::Pair> Matching::landmarks(const Part& part) const {
    struct Place {
        std::size_t row = none, column = none;
        bool often = false;
    };
    std::unordered_map<std::u16string_view, Place> places;
    for (auto row = part.row; row < part.last_row; ++row)
        if (auto& place = places[m_from[row]]; std::exchange(place.row, row) != none)
            place.often = true;
    for (auto column = part.column; column < part.last_column; ++column)
        if (const auto place = places.find(m_to[column]);
            place != places.end() && std::exchange(place->second.column, column) != none)
            place->second.often = true;

    // The longest way on which the columns grow with the rows: for each length the way that ends first.
    struct Step {
        Pair pair;
        std::size_t before;
    };
    std::vector<Step> steps;
    std::vector<std::size_t> ends;
    for (auto row = part.row; row < part.last_row; ++row) {
        const auto& place = places[m_from[row]];
        if (place.often || place.column == none)
            continue;
        const auto end = std::ranges::lower_bound(ends, place.column, {},
                                                  [&](std::size_t step) { return steps[step].pair.column; });
        steps.push_back({{row, place.column}, end == ends.begin() ? none : *(end - 1)});
        if (end == ends.end())
            ends.push_back(steps.size() - 1);
        else
            *end = steps.size() - 1;
    }
    std::vector<Pair> found;
    for (auto step = ends.empty() ? none : ends.back(); step != none; step = steps[step].before)
        found.push_back(steps[step].pair);
    std::ranges::reverse(found);
    return found;
}

/// The greedy way of Myers: quick when little differs. What differs in more words than most_steps has no
/// partners.
void Matching::match_step_by_step(const Part& part) {
    const int rows = int(part.last_row - part.row), columns = int(part.last_column - part.column);
    const int most = std::min(rows + columns, most_steps);
    std::vector<int> reach(2 * std::size_t(most) + 3); // by diagonal: the furthest row
    std::vector<std::vector<int>> steps;               // `reach` before each step
    auto at = [most](auto& of, int diagonal) -> auto& { return of[std::size_t(diagonal + most + 1)]; };
    auto came_down = [&at](auto& of, int diagonal, int step) {
        return diagonal == -step || (diagonal != step && at(of, diagonal - 1) < at(of, diagonal + 1));
    };
    for (int step = 0; step <= most; ++step) {
        steps.push_back(reach);
        for (int diagonal = -step; diagonal <= step; diagonal += 2) {
            int row =
                came_down(reach, diagonal, step) ? at(reach, diagonal + 1) : at(reach, diagonal - 1) + 1;
            int column = row - diagonal;
            while (row < rows && column < columns &&
                   m_from[part.row + std::size_t(row)] == m_to[part.column + std::size_t(column)])
                ++row, ++column;
            at(reach, diagonal) = row;
            if (row < rows || column < columns)
                continue;
            for (; step >= 0; --step) { // Back along the way that led here.
                const auto& before = steps[std::size_t(step)];
                int last = row - column;
                int previous = came_down(before, last, step) ? last + 1 : last - 1;
                int previous_row = step == 0 ? 0 : at(before, previous);
                int previous_column = step == 0 ? 0 : previous_row - previous;
                while (row > previous_row && column > previous_column)
                    m_found[part.row + std::size_t(--row)] = part.column + std::size_t(--column);
                row = previous_row;
                column = previous_column;
            }
            return;
        }
    }
}

} // namespace

bool stands_alone(char16_t unit) { return unit >= 0x3040 && unit < 0xa000; }

Words words_of(std::u16string_view text) {
    Words words;
    while (!text.empty()) {
        std::size_t length = 0;
        while (length < text.size() && !u_isUWhiteSpace(text[length]) &&
               (length == 0 || !(stands_alone(text[length - 1]) || stands_alone(text[length]))))
            ++length;
        while (length < text.size() && u_isUWhiteSpace(text[length]))
            ++length;
        words.push_back(text.substr(0, length));
        text.remove_prefix(length);
    }
    return words;
}

std::u16string_view bare(std::u16string_view word) {
    while (!word.empty() && u_isUWhiteSpace(word.back()))
        word.remove_suffix(1);
    return word;
}
std::u16string_view space_behind(std::u16string_view word) { return word.substr(bare(word).size()); }

Words bare(Words words) {
    for (auto& word : words)
        word = bare(word);
    return words;
}

std::vector<std::size_t> partners(const Words& from, const Words& to) { return Matching(from, to).take(); }

} // namespace velmo::notes
