#include "messenger/notes/word_matching.h"

#include <algorithm>
#include <cstddef>
#include <utility>

namespace velmo::notes {
namespace {

/// Stores the furthest row on each diagonal for each step of a search. A diagonal is the row minus the
/// column.
class Reach {
public:
    void begin_step() { m_rows.emplace_back(2 * m_rows.size() + 1); }
    int& at(int step, int diagonal) { return m_rows[step][diagonal + step]; }
    int at(int step, int diagonal) const { return m_rows[step][diagonal + step]; }
    /// Whether the step to this diagonal skips a column instead of a row, whichever gets further.
    bool leaves_out_column(int step, int diagonal) const {
        return diagonal == -step ||
               (diagonal != step && at(step - 1, diagonal - 1) < at(step - 1, diagonal + 1));
    }
    /// The row where the step arrives on this diagonal, before it follows equal words.
    int start(int step, int diagonal) const {
        if (step == 0)
            return 0;
        return leaves_out_column(step, diagonal) ? at(step - 1, diagonal + 1)
                                                 : at(step - 1, diagonal - 1) + 1;
    }

private:
    std::vector<std::vector<int>> m_rows;
};

/// Matches words the way people would: first those that occur only once in each text, then the same again
/// between these, and finally as many as possible in the same order.
class Matching {
public:
    Matching(const Numbers& from, const Numbers& to) : m_from(from), m_to(to), m_found(from.size(), none) {}
    Numbers find() {
        match({0, Number(m_from.size()), 0, Number(m_to.size())}, 0);
        return std::move(m_found);
    }

private:
    /// Rows are words of `from`, columns are words of `to`. `last_row` and `last_column` aren't included.
    struct Part {
        Number row, last_row, column, last_column;
        std::size_t size() const { return last_row - row + last_column - column; }
        bool is_empty() const { return row == last_row || column == last_column; }
    };
    struct Pair {
        Number row, column;
    };
    /// Limits for texts that were written to make this slow. The rest of their words don't match.
    static constexpr int deepest = 30, most_steps = 700;
    static constexpr std::size_t most_looks = 1'000'000;

    void match(Part part, int depth);
    bool is_in_company(const Part& part, Pair pair) const;
    std::vector<Pair> landmarks(const Part& part);
    void match_step_by_step(const Part& part);
    void match_back(const Part& part, const Reach& reach, int step, int diagonal);
    bool may_look(std::size_t times) { return (m_looks += times) <= most_looks; }

    const Numbers &m_from, &m_to;
    struct Place {
        Number row = none, column = none;
        bool often = false;
    };
    std::vector<Place> m_places; ///< for each word, where it occurs in the current part
    Numbers m_found;
    std::size_t m_looks = 0; ///< how many words it has looked at
};

void Matching::match(Part part, int depth) {
    while (!part.is_empty() && m_from[part.row] == m_to[part.column])
        m_found[part.row++] = part.column++;
    while (!part.is_empty() && m_from[part.last_row - 1] == m_to[part.last_column - 1])
        m_found[--part.last_row] = --part.last_column;
    if (part.is_empty() || !may_look(part.size()))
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

/// A single word may stand in both texts by chance.
bool Matching::is_in_company(const Part& part, Pair pair) const {
    const auto [row, column] = pair;
    return (row > part.row && column > part.column && m_from[row - 1] == m_to[column - 1]) ||
           (row + 1 < part.last_row && column + 1 < part.last_column && m_from[row + 1] == m_to[column + 1]);
}

/// Finds words that occur once on each side next to another common one, as many as possible in the same
/// order.
std::vector<Matching::Pair> Matching::landmarks(const Part& part) {
    if (m_places.empty())
        m_places.resize(std::max(std::ranges::max(m_from), std::ranges::max(m_to)) + 1);
    for (auto row = part.row; row < part.last_row; ++row)
        m_places[m_from[row]] = {};
    for (auto row = part.row; row < part.last_row; ++row)
        if (auto& place = m_places[m_from[row]]; std::exchange(place.row, row) != none)
            place.often = true;
    for (auto column = part.column; column < part.last_column; ++column)
        if (auto& place = m_places[m_to[column]]; std::exchange(place.column, column) != none)
            place.often = true;

    // Finds the longest sequence in which both rows and columns increase. For each length, remembers the
    // sequence that ends in the lowest column.
    struct Step {
        Pair pair;
        Number before;
    };
    std::vector<Step> steps;
    Numbers ends;
    for (auto row = part.row; row < part.last_row; ++row) {
        const auto& place = m_places[m_from[row]];
        if (place.often || place.column == none || !is_in_company(part, {row, place.column}))
            continue;
        const auto end = std::ranges::lower_bound(ends, place.column, {},
                                                  [&](Number step) { return steps[step].pair.column; });
        steps.push_back({{row, place.column}, end == ends.begin() ? none : *(end - 1)});
        if (end == ends.end())
            ends.push_back(Number(steps.size() - 1));
        else
            *end = Number(steps.size() - 1);
    }
    std::vector<Pair> found;
    for (auto step = ends.empty() ? none : ends.back(); step != none; step = steps[step].before)
        found.push_back(steps[step].pair);
    std::ranges::reverse(found);
    return found;
}

/// Myers' greedy algorithm, which is fast when little differs. Each step skips one word on either side, then
/// follows equal words as far as possible.
void Matching::match_step_by_step(const Part& part) {
    const int rows = int(part.last_row - part.row), columns = int(part.last_column - part.column);
    const auto is_same = [&](int row, int column) {
        return row < rows && column < columns &&
               m_from[part.row + Number(row)] == m_to[part.column + Number(column)];
    };
    Reach reach;
    for (int step = 0; step <= std::min(rows + columns, most_steps); ++step) {
        reach.begin_step();
        for (int diagonal = -step; diagonal <= step; diagonal += 2) {
            const int start = reach.start(step, diagonal);
            int row = start;
            while (is_same(row, row - diagonal))
                ++row;
            reach.at(step, diagonal) = row;
            if (!may_look(row - start + 1))
                return;
            if (row >= rows && row - diagonal >= columns)
                return match_back(part, reach, step, diagonal);
        }
    }
}

/// Follows the path back from its end, and records the words that match.
void Matching::match_back(const Part& part, const Reach& reach, int step, int diagonal) {
    for (; step >= 0; --step) {
        for (int row = reach.at(step, diagonal); row-- > reach.start(step, diagonal);)
            m_found[part.row + Number(row)] = part.column + Number(row - diagonal);
        diagonal += reach.leaves_out_column(step, diagonal) ? 1 : -1;
    }
}

} // namespace

Numbers partners(const Numbers& from, const Numbers& to) { return Matching(from, to).find(); }

} // namespace velmo::notes
