#include "messenger/notes/unnamed_text.h"

#include "messenger/notes/deleted_words.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

namespace velmo::notes {
namespace {

/// A copy that differs in more places is added as a whole.
constexpr std::size_t most_insertions = 2'000;

std::size_t end_of_line(std::u16string_view text, std::size_t at) {
    return std::min(text.find(u'\n', at), text.size());
}

/// The words that are in a text or were told to others, with their places in a text that has all of them.
std::vector<Word> traced_words(const SharedText& all, const SharedText& text, const SharedText& told) {
    std::map<LetterName, std::size_t> places;
    std::vector<std::size_t> lines;
    for (const auto name : all.letter_names()) {
        const auto at = lines.size();
        lines.push_back(at == 0 ? 0 : lines.back() + (all.units()[at - 1] == '\n'));
        places.emplace(name, at);
    }
    const auto placed_words = [&](const SharedText& side) {
        const auto names = side.letter_names();
        auto words = words_of(side.units());
        for (auto& word : words) {
            word.end = places.at(names[word.end - 1]) + 1;
            word.at = places.at(names[word.at]);
            word.line = lines[word.at];
        }
        return words;
    };
    auto words = placed_words(text);
    std::vector<Word> deleted;
    for (auto word : placed_words(told)) {
        const auto same = std::ranges::lower_bound(words, word.at, {}, &Word::at);
        if (same != words.end() && same->at == word.at && same->text == word.text) {
            same->is_known = true;
        } else {
            word.is_there = false;
            word.is_known = true;
            deleted.push_back(word);
        }
    }
    words.insert(words.end(), deleted.begin(), deleted.end());
    std::ranges::sort(words, {}, &Word::at);
    return words;
}

/// What a copy's writer wrote and deleted.
struct Written {
    std::vector<Word> words;
    std::vector<Word> deleted{}; ///< their places mean nothing

    explicit Written(const UnnamedText& text) : words(words_of(text.units)) {
        std::size_t at = 0, line = 0;
        auto word = words.begin();
        for (const auto& part : text.known.parts()) {
            if (const auto* insert = std::get_if<Insert>(&part)) {
                for (auto gone : words_of(insert->units)) {
                    gone.line += line;
                    gone.is_there = false;
                    gone.is_known = true;
                    deleted.push_back(gone);
                }
                line += insert->units.size() + 1;
                continue;
            }
            const auto* kept = std::get_if<Retain>(&part);
            at += kept ? kept->count : std::get<Delete>(part).count;
            for (; word != words.end() && word->at < at; ++word)
                word->is_known = kept != nullptr;
        }
    }
};

/// Parts of a copy that are written into a text, unless somebody else has brought them already. Letters are
/// named by their places in the copy. The line breaks in front of it and at its end have names, too.
class Insertions {
public:
    Insertions(const UnnamedText& copy, const LetterNames& seen) : m_copy(copy), m_seen(seen) {}

    /// Adds a word together with the blanks in front of it, or with those behind it.
    void add_word(std::size_t at, const Word& word, bool is_first) {
        auto begin = word.at, end = word.end;
        while (!is_first && begin > 0 && is_blank(m_copy.units[begin - 1]))
            --begin;
        while (is_first && end < m_copy.units.size() && is_blank(m_copy.units[end]))
            ++end;
        add(at, word.at, m_copy.units.substr(begin, end - begin), begin + 1);
    }
    void add_line(std::size_t at, const Word& first, bool breaks_before) {
        const auto begin = first.at == 0 ? 0 : m_copy.units.rfind(u'\n', first.at - 1) + 1;
        auto line = m_copy.units.substr(begin, end_of_line(m_copy.units, begin) - begin);
        line.insert(breaks_before ? 0 : line.size(), 1, u'\n');
        add(at, first.at, std::move(line), begin + !breaks_before);
    }
    void apply_to(SharedText& text) {
        if (m_parts.size() > most_insertions)
            m_parts = {{text.units().size(), u'\n' + m_copy.units, 0}};
        std::ranges::sort(m_parts, {}, [](const Part& part) { return std::pair(part.at, part.first); });
        for (const auto& part : m_parts | std::views::reverse)
            text.insert(part.at, part.units, name(part.first));
    }

private:
    struct Part {
        std::size_t at;
        std::u16string units;
        std::size_t first; ///< names the first letter
    };
    LetterName name(std::size_t count) const { return {m_copy.writer, static_cast<std::uint32_t>(count)}; }
    void add(std::size_t at, std::size_t place, std::u16string units, std::size_t first) {
        if (m_seen.contains_anywhere(name(place + 1)))
            return;
        if (!m_parts.empty() && m_parts.back().at == at &&
            m_parts.back().first + m_parts.back().units.size() == first)
            m_parts.back().units += units;
        else
            m_parts.push_back({at, std::move(units), first});
    }

    const UnnamedText& m_copy;
    const LetterNames& m_seen;
    std::vector<Part> m_parts;
};

} // namespace

TextOp edit_to_told(const SharedText& text, const SharedText& told) {
    const auto words = words_of(text.units()), told_words = words_of(told.units());
    const auto names = text.letter_names(), told_names = told.letter_names();
    std::map<LetterName, const Word*> here;
    for (const auto& word : words)
        here.emplace(names[word.at], &word);

    // Only whole words are the same. Everything between them is replaced if it differs.
    TextOp op;
    std::set<std::u16string_view> texts;
    for (const auto& word : words)
        texts.insert(word.text);
    // Words that are missing in one place, but are in others, were only moved.
    const auto is_moved = [&](std::u16string_view line) {
        return std::ranges::all_of(words_of(line),
                                   [&](const Word& word) { return texts.contains(word.text); });
    };
    std::size_t at = 0, told_at = 0;
    const auto replace_until = [&](std::size_t end, std::size_t told_end) {
        auto part = std::u16string_view(told.units()).substr(told_at, told_end - told_at);
        if (std::u16string_view(text.units()).substr(at, end - at) == part) {
            op.retain(part.size());
            return;
        }
        op.remove(end - at);
        while (!part.empty()) {
            const auto line = part.substr(0, end_of_line(part, 0) + 1);
            op.insert(!is_moved(line) ? line : line.ends_with(u'\n') ? u"\n" : u" ");
            part.remove_prefix(line.size());
        }
    };
    for (const auto& word : told_words) {
        const auto same = here.find(told_names[word.at]);
        if (same == here.end() || same->second->text != word.text || same->second->at < at)
            continue;
        replace_until(same->second->at, word.at);
        op.retain(word.text.size());
        at = same->second->end;
        told_at = word.end;
    }
    replace_until(text.units().size(), told.units().size());
    return op;
}

bool take_unnamed(SharedText& text, const SharedText& told, const UnnamedText& theirs) {
    const auto all = text.with_all_of(told);
    const auto& here = all.units();
    auto words_here = traced_words(all, text, told);
    const Written written(theirs);
    const auto found = find_words(written.words, words_here);

    Insertions insertions(theirs, text.seen());
    const auto names = all.letter_names();
    std::size_t last_line = 0; // behind the last line that both have
    bool ends_open = false;    // whether that one has no line break
    for (const auto line : lines_of(written.words)) {
        const auto first_index = static_cast<std::size_t>(line.data() - written.words.data());
        const auto same = std::span(found).subspan(first_index, line.size());
        const auto first =
            std::ranges::find_if(same, [](std::size_t word) { return word != no_word; }) - same.begin();
        if (first == std::ssize(same)) {
            insertions.add_line(last_line, line.front(), ends_open);
            continue;
        }
        auto at = words_here[same[static_cast<std::size_t>(first)]].at;
        for (std::size_t i = 0; i < line.size(); ++i)
            if (same[i] == no_word) {
                insertions.add_word(at, line[i], std::cmp_less(i, first));
            } else {
                at = words_here[same[i]].end;
                words_here[same[i]].is_known = false; // so it isn't one that they have deleted
            }
        last_line = std::min(end_of_line(here, at) + 1, here.size());
        auto last = last_line;
        while (last > 0 && !text.letters().contains(names[last - 1]))
            --last;
        ends_open = last > 0 && here[last - 1] != '\n';
    }

    // What the copy still has wasn't deleted, but moved.
    std::map<std::u16string_view, int> spare;
    for (const auto& word : words_here)
        spare[word.text] += word.is_there;
    for (const auto& word : written.words)
        --spare[word.text];
    auto deleted_here = find_deleted(written.deleted, words_here);
    std::erase_if(deleted_here, [&](const Word& word) { return spare[word.text]-- <= 0; });
    auto more = all, less = text;
    insertions.apply_to(more);
    less.erase(letters_of(all, text.letters(), deleted_here).with(all.letters().without(text.letters())));
    text.merge(more);
    text.merge(less); // after that, so that words beside what is gone stay apart
    // Such programs would take another blank for a change, and answer.
    return !std::ranges::equal(words_of(text.units()), written.words, {}, &Word::text, &Word::text);
}

} // namespace velmo::notes
