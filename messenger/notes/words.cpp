#include "messenger/notes/words.h"

#include "core/text.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <map>
#include <string>

namespace velmo::notes {
namespace {

/// So many pairs of words are compared at most. If two texts differ more than that, only equal lines are
/// found.
constexpr std::size_t most_comparisons = 5'000'000;

/// How many lines with the same text are looked at, if they were deleted.
constexpr int most_tries = 10;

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

class Comparison {
public:
    std::vector<std::size_t> same_words(Words copied, Words here);
    std::size_t likely_line(Words copied, std::span<const Words> here);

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
    // If these two are a pair. Words that are still there count a bit more.
    const auto as_pair = [&](std::size_t i, std::size_t j) {
        return are_same(copied[i], here[j])
                   ? most(i + 1, j + 1) + 2 * copied[i].text.size() + here[j].is_there
                   : 0;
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

/// The line that is most likely a version of this one. Returns its index, or `no_word`.
std::size_t Comparison::likely_line(Words copied, std::span<const Words> here) {
    std::size_t best = no_word, most = 0;
    for (std::size_t i = 0; i < here.size() && m_left > 0; ++i) {
        m_left -= std::min(m_left, 1 + copied.size() + here[i].size());
        if (const auto letters = here[i].empty() ? 0 : likeness(copied, here[i]); letters > most) {
            best = i;
            most = letters;
        }
    }
    return best;
}

} // namespace

std::vector<Word> words_of(std::u16string_view units, Marks marks) {
    const auto stands_alone = [&](char16_t unit) {
        return text::is_unspaced(unit) || (marks == Marks::Apart && u_ispunct(unit));
    };
    std::vector<Word> words;
    std::size_t line = 0;
    for (std::size_t at = 0; at < units.size();) {
        if (text::is_space(units[at])) {
            line += units[at++] == '\n';
            continue;
        }
        auto end = at + 1;
        if (!stands_alone(units[at]))
            while (end < units.size() && !text::is_space(units[end]) && !stands_alone(units[end]))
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
    const auto pair_with = [&](std::span<Words> others) {
        std::multimap<std::u16string, Words*> by_text;
        for (auto& other : others)
            by_text.emplace(text_of(other), &other);
        for (auto& line : lines) {
            auto [next, end] = by_text.equal_range(text_of(line));
            for (int tries = 0; next != end && !std::ranges::equal(line, *next->second, are_same); ++next)
                if (++tries == most_tries)
                    end = std::next(next);
            if (next != end) {
                pair(line, *next->second);
                by_text.erase(next);
            }
        }
        for (auto& line : lines)
            if (const auto i = line.empty() ? no_word : comparison.likely_line(line, others); i != no_word)
                pair(line, others[i]);
    };
    std::vector<Words> there, deleted; // What is still there chooses first.
    for (const auto line : lines_of(here))
        (std::ranges::any_of(line, &Word::is_there) ? there : deleted).push_back(line);
    pair_with(there);
    pair_with(deleted);

    // What others knew is somewhere, too. But a word that stands there twice may be in another sentence.
    std::map<std::u16string_view, int> copied, there_now;
    for (const auto& word : copy)
        ++copied[word.text];
    std::multimap<std::u16string_view, const Word*> left;
    for (const bool are_there : {true, false})
        for (const auto& word : here) {
            if (word.is_there != are_there)
                continue;
            there_now[word.text] += are_there;
            if (!are_taken[static_cast<std::size_t>(&word - here.data())])
                left.emplace(word.text, &word);
        }
    for (std::size_t i = 0; i < copy.size(); ++i) {
        const auto moved = left.find(copy[i].text);
        if (found[i] != no_word || !copy[i].is_known || moved == left.end() || copied[copy[i].text] > 1 ||
            there_now[copy[i].text] > 1)
            continue;
        take(copy[i], *moved->second);
        left.erase(moved);
    }
    return found;
}

std::vector<std::size_t> find_deleted(Words deleted, Words here) {
    std::vector<std::size_t> found(deleted.size(), no_word);
    Comparison comparison;
    const auto lines_here = lines_of(here);
    for (const auto line : lines_of(deleted)) {
        const auto partner = comparison.likely_line(line, lines_here);
        if (partner == no_word)
            continue;
        const auto same = comparison.same_words(line, lines_here[partner]);
        for (std::size_t i = 0; i < same.size(); ++i)
            if (same[i] != no_word)
                found[static_cast<std::size_t>(&line[i] - deleted.data())] =
                    static_cast<std::size_t>(&lines_here[partner][same[i]] - here.data());
    }
    return found;
}

} // namespace velmo::notes
