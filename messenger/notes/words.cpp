#include "messenger/notes/words.h"

#include "core/text.h"

#include <algorithm>
#include <map>
#include <string>
#include <tuple>
#include <utility>

namespace velmo::notes {
namespace {

/// So many pairs of words are compared at most. If two texts differ more than that, only equal lines are
/// found.
constexpr std::size_t most_comparisons = 5'000'000;

/// Whether a word of a copy may be this one here. Its writer can only have deleted what they knew, and what
/// they wrote anew isn't what was deleted here.
bool are_same(const Word& copied, const Word& here) {
    if (copied.text != here.text)
        return false;
    if (!copied.is_there)
        return here.is_there && here.is_known;
    return copied.is_known || here.is_there;
}

std::u16string text_of(Words line) {
    std::u16string text;
    for (const auto& word : line)
        (text += word.text) += u' ';
    return text;
}

/// Tells which line this is: what others knew, or else what is there.
auto telling_words(Words line) {
    const bool any_known =
        std::ranges::any_of(line, [](const Word& word) { return word.is_there && word.is_known; });
    const bool any_there = std::ranges::any_of(line, &Word::is_there);
    return [=](const Word& word) { return (!any_there || word.is_there) && (!any_known || word.is_known); };
}
std::size_t letters_in(Words line) {
    std::size_t letters = 0;
    const auto tells = telling_words(line);
    for (const auto& word : line)
        letters += tells(word) ? word.text.size() : 0;
    return letters;
}

/// Two lines, by their indices, and how much they have in common.
struct LinePair {
    std::size_t likeness, copied, here;
};

class Comparison {
public:
    std::vector<std::size_t> same_words(Words copied, Words here);
    std::vector<LinePair> likely_pairs(std::span<const Words> copied, std::span<const Words> here);

private:
    std::size_t likeness(Words copied, Words here);
    std::size_t m_left = most_comparisons;
};

/// Finds the words that two lines have in common, in the same order, with as many letters as possible.
std::vector<std::size_t> Comparison::same_words(Words copied, Words here) {
    std::vector<std::size_t> same(copied.size(), no_word);
    // Usually, most of a line is the same.
    std::size_t first = 0;
    while (!copied.empty() && !here.empty() && are_same(copied.front(), here.front())) {
        same[first] = first;
        ++first;
        copied = copied.subspan(1);
        here = here.subspan(1);
    }
    while (!copied.empty() && !here.empty() && are_same(copied.back(), here.back())) {
        copied = copied.first(copied.size() - 1);
        here = here.first(here.size() - 1);
        same[first + copied.size()] = first + here.size();
    }
    if (copied.size() * here.size() >= m_left)
        return same;
    m_left -= copied.size() * here.size();
    std::vector<std::size_t> letters((copied.size() + 1) * (here.size() + 1));
    const auto most = [&](std::size_t i, std::size_t j) -> std::size_t& {
        return letters[i * (here.size() + 1) + j];
    };
    // If these two are a pair.
    const auto as_pair = [&](std::size_t i, std::size_t j) {
        return are_same(copied[i], here[j]) ? most(i + 1, j + 1) + copied[i].text.size() : 0;
    };
    for (auto i = copied.size(); i-- > 0;)
        for (auto j = here.size(); j-- > 0;)
            most(i, j) = std::max({most(i + 1, j), most(i, j + 1), as_pair(i, j)});
    for (std::size_t i = 0, j = 0; most(i, j) > 0;)
        if (most(i, j) == as_pair(i, j))
            same[first + i++] = first + j++;
        else
            most(i, j) == most(i + 1, j) ? ++i : ++j;
    return same;
}

/// How many letters two versions of a line have in common. None if they are two lines that are only alike.
std::size_t Comparison::likeness(Words copied, Words here) {
    std::size_t common = 0;
    const auto tells = telling_words(copied);
    const auto same = same_words(copied, here);
    for (std::size_t i = 0; i < copied.size(); ++i)
        common += same[i] != no_word && tells(copied[i]) ? copied[i].text.size() : 0;
    return 3 * common >= 2 * std::min(letters_in(copied), letters_in(here)) ? common : 0;
}

/// Which lines may be versions of each other, the most likely ones first.
std::vector<LinePair> Comparison::likely_pairs(std::span<const Words> copied, std::span<const Words> here) {
    std::vector<LinePair> pairs;
    for (std::size_t i = 0; i < copied.size(); ++i)
        for (std::size_t j = 0; j < here.size() && m_left > 0; ++j) {
            m_left -= std::min(m_left, 1 + copied[i].size() + here[j].size());
            const bool is_empty = copied[i].empty() || here[j].empty();
            const bool is_there = std::ranges::any_of(here[j], &Word::is_there); // Rather this one.
            if (const auto letters = is_empty ? 0 : likeness(copied[i], here[j]); letters > 0)
                pairs.push_back({2 * letters + is_there, i, j});
        }
    std::ranges::sort(pairs, {}, [](const LinePair& pair) {
        return std::tuple(-std::ptrdiff_t(pair.likeness), pair.copied, pair.here);
    });
    return pairs;
}

} // namespace

bool is_blank(char16_t unit) { return unit != '\n' && text::is_space(unit); }

std::vector<Word> words_of(std::u16string_view units) {
    std::vector<Word> words;
    std::size_t line = 0;
    for (std::size_t at = 0; at < units.size();) {
        if (text::is_space(units[at])) {
            line += units[at++] == '\n';
            continue;
        }
        auto end = at + 1;
        if (!text::is_unspaced(units[at]))
            while (end < units.size() && !text::is_space(units[end]) && !text::is_unspaced(units[end]))
                ++end;
        words.push_back({units.substr(at, end - at), at, end, line});
        at = end;
    }
    return words;
}

std::vector<Words> lines_of(Words words) {
    std::vector<Words> lines;
    while (!words.empty()) {
        const auto end =
            std::ranges::find_if(words, [&](const Word& word) { return word.line != words.front().line; });
        lines.emplace_back(words.begin(), end);
        words = Words(end, words.end());
    }
    return lines;
}

bool has_words_of(std::u16string_view text, std::u16string_view other) {
    auto words = words_of(text), others = words_of(other);
    std::ranges::sort(words, {}, &Word::text);
    std::ranges::sort(others, {}, &Word::text);
    return std::ranges::includes(words, others, {}, &Word::text, &Word::text);
}

std::vector<std::size_t> find_words(Words copy, Words here) {
    std::vector<std::size_t> found(copy.size(), no_word);
    std::vector<bool> are_taken(here.size());
    const auto take = [&](const Word& copied, const Word& same) {
        const auto index = static_cast<std::size_t>(&same - here.data());
        found[static_cast<std::size_t>(&copied - copy.data())] = index;
        are_taken[index] = true;
    };
    Comparison comparison;
    auto lines = lines_of(copy);
    const auto pair = [&](Words& line, Words& other) {
        const auto same = comparison.same_words(line, other);
        for (std::size_t i = 0; i < same.size(); ++i)
            if (same[i] != no_word)
                take(line[i], other[same[i]]);
        line = other = {};
    };
    auto others = lines_of(here);
    std::multimap<std::u16string, Words*> by_text;
    for (auto& other : others)
        if (std::ranges::any_of(other, &Word::is_there))
            by_text.emplace(text_of(other), &other);
    for (auto& line : lines)
        if (const auto same = by_text.find(text_of(line)); same != by_text.end()) {
            pair(line, *same->second);
            by_text.erase(same);
        }
    for (const auto& [letters, i, j] : comparison.likely_pairs(lines, others))
        if (!lines[i].empty() && !others[j].empty())
            pair(lines[i], others[j]);

    // What others knew is somewhere, too. But a word that stands there twice may be in another sentence.
    struct Places {
        int copied = 0, there = 0;
        const Word* left = nullptr;
    };
    std::map<std::u16string_view, Places> places;
    for (const auto& word : copy)
        ++places[word.text].copied;
    for (const auto& word : here) {
        auto& same = places[word.text];
        same.there += word.is_there;
        if (!are_taken[static_cast<std::size_t>(&word - here.data())] && (!same.left || word.is_there))
            same.left = &word;
    }
    for (std::size_t i = 0; i < copy.size(); ++i) {
        const auto& [copied, there, left] = places[copy[i].text];
        if (found[i] == no_word && copy[i].is_known && left && copied == 1 && there <= 1)
            take(copy[i], *left);
    }
    return found;
}

std::vector<Word> find_deleted(Words deleted, Words here) {
    std::vector<Word> found;
    Comparison comparison;
    auto lines = lines_of(deleted);
    const auto lines_here = lines_of(here);
    for (const auto& [letters, line, partner] : comparison.likely_pairs(lines, lines_here))
        for (const auto word : comparison.same_words(std::exchange(lines[line], {}), lines_here[partner]))
            if (word != no_word)
                found.push_back(lines_here[partner][word]);
    return found;
}

} // namespace velmo::notes
