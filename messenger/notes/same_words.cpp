#include "messenger/notes/same_words.h"

#include <algorithm>
#include <map>
#include <string>
#include <unordered_map>

namespace velmo::notes {
namespace {

/// Lines with more words are cut into several.
constexpr std::size_t longest_line = 200;
/// A word that stands in more lines says little about them.
constexpr std::size_t most_lines_of_word = 8;
/// How many pairs of words are compared, for each word of both texts.
constexpr std::size_t most_comparisons = 60;

/// A line, or a part of a long one.
struct Line {
    std::span<const Word> words;
    std::size_t first;          ///< the index of its first word
    std::size_t same = no_word; ///< the line in the other text
    std::size_t size() const { return words.size(); }
    std::size_t letters() const {
        std::size_t sum = 0;
        for (const auto& word : words)
            sum += word.text.size();
        return sum;
    }
};

/// Cuts a long line behind the same words in every version of it, however many words are in front of them.
bool ends_part(const Word& word) { return std::hash<std::u16string_view>()(word.text) % 32 == 0; }

std::vector<Line> lines_of(std::span<const Word> words) {
    std::vector<Line> lines;
    for (std::size_t begin = 0, end = 0; begin < words.size(); begin = end) {
        while (end < words.size() && words[end].line == words[begin].line)
            ++end;
        const bool is_long = end - begin > longest_line;
        for (auto from = begin; from < end;) {
            auto to = is_long ? from + 1 : end;
            while (to < end && !ends_part(words[to - 1]))
                ++to;
            lines.push_back({words.subspan(from, to - from), from});
            from = to;
        }
    }
    return lines;
}

/// Compares two versions, from what is certain to what is only likely.
class Comparison {
public:
    Comparison(std::span<const Word> words, std::span<const Word> others)
        : m_words(words), m_others(others), m_lines(lines_of(words)), m_other_lines(lines_of(others)),
          m_same(words.size(), no_word),
          m_comparisons_left(most_comparisons * (words.size() + others.size())) {}

    std::vector<std::size_t> same_words(Moved moved) {
        match_equal_lines();
        match_changed_lines();
        if (moved == Moved::Words)
            match_moved_words();
        return std::move(m_same);
    }

private:
    void match_equal_lines();
    void match_changed_lines();
    void match_moved_words();
    std::size_t likely_line(std::size_t line) const;
    bool match_words(Line& line, Line& other);
    void add_lines_by_word();

    std::span<const Word> m_words, m_others;
    std::vector<Line> m_lines, m_other_lines;
    std::vector<std::size_t> m_same;
    std::size_t m_comparisons_left;
    std::unordered_map<std::u16string_view, std::vector<std::size_t>> m_lines_by_word; ///< of the other text
};

/// Of several equal lines, the first one is the first one in the other text, and so on.
void Comparison::match_equal_lines() {
    const auto text_of = [](const Line& line) {
        std::u16string text;
        for (const auto& word : line.words)
            (text += word.text) += u' ';
        return text;
    };
    struct Places {
        std::vector<std::size_t> lines;
        std::size_t taken = 0;
    };
    std::unordered_map<std::u16string, Places> others;
    for (std::size_t i = 0; i < m_other_lines.size(); ++i)
        others[text_of(m_other_lines[i])].lines.push_back(i);
    for (std::size_t i = 0; i < m_lines.size(); ++i) {
        const auto found = others.find(text_of(m_lines[i]));
        if (found == others.end() || found->second.taken == found->second.lines.size())
            continue;
        auto& line = m_lines[i];
        line.same = found->second.lines[found->second.taken++];
        auto& other = m_other_lines[line.same];
        other.same = i;
        for (std::size_t word = 0; word < line.size(); ++word)
            m_same[line.first + word] = other.first + word;
    }
}

void Comparison::add_lines_by_word() {
    for (std::size_t i = 0; i < m_other_lines.size(); ++i)
        if (m_other_lines[i].same == no_word)
            for (const auto& word : m_other_lines[i].words)
                if (auto& lines = m_lines_by_word[word.text];
                    lines.size() <= most_lines_of_word && (lines.empty() || lines.back() != i))
                    lines.push_back(i);
}

/// The line that has most in common with this one. If its words are in too many lines, it is the one that
/// follows the same line as here.
std::size_t Comparison::likely_line(std::size_t line) const {
    std::map<std::size_t, std::size_t> letters; // that both lines have
    for (const auto& word : m_lines[line].words)
        if (const auto found = m_lines_by_word.find(word.text);
            found != m_lines_by_word.end() && found->second.size() <= most_lines_of_word)
            for (const auto other : found->second)
                if (m_other_lines[other].same == no_word)
                    letters[other] += word.text.size();
    const auto distance = [&](std::size_t other) { return std::max(other, line) - std::min(other, line); };
    const auto best = std::ranges::max_element(letters, [&](const auto& one, const auto& other) {
        return one.second != other.second ? one.second < other.second
                                          : distance(one.first) > distance(other.first);
    });
    if (best != letters.end())
        return best->first;
    const auto next = line == 0                           ? 0
                      : m_lines[line - 1].same == no_word ? no_word
                                                          : m_lines[line - 1].same + 1;
    return next < m_other_lines.size() && m_other_lines[next].same == no_word ? next : no_word;
}

void Comparison::match_changed_lines() {
    add_lines_by_word();
    for (std::size_t i = 0; i < m_lines.size(); ++i) {
        if (m_lines[i].same != no_word)
            continue;
        const auto other = likely_line(i);
        if (other != no_word && match_words(m_lines[i], m_other_lines[other])) {
            m_lines[i].same = other;
            m_other_lines[other].same = i;
        }
    }
}

/// Finds the longest row of words that both lines have, unless that is less than half of the shorter one.
bool Comparison::match_words(Line& line, Line& other) {
    if (line.size() * other.size() > m_comparisons_left)
        return false;
    m_comparisons_left -= line.size() * other.size();
    const auto width = other.size() + 1;
    std::vector<std::size_t> most((line.size() + 1) * width); // letters in common from these two words on
    for (auto i = line.size(); i-- > 0;)
        for (auto j = other.size(); j-- > 0;)
            most[i * width + j] = line.words[i].text == other.words[j].text
                                      ? most[(i + 1) * width + j + 1] + line.words[i].text.size()
                                      : std::max(most[(i + 1) * width + j], most[i * width + j + 1]);
    if (most.front() * 2 < std::min(line.letters(), other.letters()))
        return false;
    for (std::size_t i = 0, j = 0; i < line.size() && j < other.size();)
        if (line.words[i].text == other.words[j].text)
            m_same[line.first + i++] = other.first + j++;
        else if (most[(i + 1) * width + j] >= most[i * width + j + 1])
            ++i;
        else
            ++j;
    return true;
}

/// Words that stand only once in each text may have moved to another line.
void Comparison::match_moved_words() {
    struct Places {
        std::size_t here = 0, there = 0, word = no_word, other = no_word;
    };
    std::unordered_map<std::u16string_view, Places> places;
    std::vector<bool> is_taken(m_others.size());
    for (std::size_t i = 0; i < m_words.size(); ++i) {
        auto& place = places[m_words[i].text];
        ++place.here;
        place.word = i;
        if (m_same[i] != no_word)
            is_taken[m_same[i]] = true;
    }
    for (std::size_t i = 0; i < m_others.size(); ++i)
        if (const auto place = places.find(m_others[i].text); place != places.end()) {
            ++place->second.there;
            place->second.other = i;
        }
    for (const auto& [text, place] : places)
        if (place.here == 1 && place.there == 1 && m_same[place.word] == no_word && !is_taken[place.other])
            m_same[place.word] = place.other;
}

} // namespace

std::vector<std::size_t> same_words(std::span<const Word> words, std::span<const Word> others, Moved moved) {
    return Comparison(words, others).same_words(moved);
}

} // namespace velmo::notes
