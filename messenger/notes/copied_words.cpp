#include "messenger/notes/copied_words.h"

#include <algorithm>
#include <ranges>

namespace velmo::notes {
namespace {

/// The end of a line, behind its line break.
std::size_t end_of_line(std::u16string_view text, std::size_t at) {
    const auto end = text.find(u'\n', at);
    return end == text.npos ? text.size() : end + 1;
}
std::size_t begin_of_line(std::u16string_view text, std::size_t at) {
    return at == 0 ? 0 : text.rfind(u'\n', at - 1) + 1;
}

} // namespace

std::size_t end_of_line(std::span<const Word> words, std::size_t begin) {
    auto end = begin;
    while (end < words.size() && words[end].line == words[begin].line)
        ++end;
    return end;
}

KnownWords KnownWords::kept() const {
    KnownWords kept;
    for (std::size_t i = 0; i < words.size(); ++i)
        if (in_copy[i] != no_word)
            kept.add(words[i], in_copy[i]);
    return kept;
}

KnownWords known_words(std::u16string_view copy, std::span<const Word> copied, const TextOp& known) {
    KnownWords words, lines; // those in lines of the copy, and lines that were deleted whole
    auto next_line = copied.empty() ? 1 : copied.back().line + 1;
    std::size_t at = 0, next = 0, line = 0;
    const auto deleted = [&](std::u16string_view text) {
        const bool are_lines = text.contains(u'\n');
        for (const auto& word : words_of(text)) {
            const auto last_line = next_line + word.line;
            (are_lines ? lines : words).add({word.text, at, are_lines ? last_line : line}, no_word);
        }
        next_line += static_cast<std::size_t>(std::ranges::count(text, u'\n')) + 1;
    };
    for (const auto& part : known.parts()) {
        if (const auto* insert = std::get_if<Insert>(&part)) {
            deleted(insert->units);
            continue;
        }
        const auto* kept = std::get_if<Retain>(&part);
        const auto count = kept ? kept->count : std::get<Delete>(part).count;
        line += static_cast<std::size_t>(std::ranges::count(copy.substr(at, count), u'\n'));
        at += count;
        for (; next < copied.size() && copied[next].at < at; ++next)
            if (kept)
                words.add(copied[next], next);
    }
    words.words.insert(words.words.end(), lines.words.begin(), lines.words.end());
    words.in_copy.insert(words.in_copy.end(), lines.in_copy.begin(), lines.in_copy.end());
    return words;
}

std::vector<Addition> additions(std::u16string_view text, std::span<const Word> words,
                                std::u16string_view copy, std::span<const Word> copied,
                                std::span<const std::size_t> here, const std::vector<bool>& is_new) {
    std::vector<Addition> added;
    const auto add = [&](const Addition& next) {
        if (!added.empty()) {
            auto& last = added.back();
            const auto end = last.end + last.ends_line;
            if (last.at == next.at && end == next.begin && (!last.ends_line || copy[last.end] == u'\n')) {
                last.end = next.end;
                last.ends_line = next.ends_line;
                return;
            }
        }
        added.push_back(next);
    };
    const auto is_here = [&](std::size_t i) { return here[i] != no_word; };
    const auto place_of = [&](std::size_t i) -> const Word& { return words[here[i]]; };

    std::size_t line_above = no_word; // its end in the user's text
    for (std::size_t begin = 0, end = 0; begin < copied.size(); begin = end) {
        end = end_of_line(copied, begin);
        const auto line = std::views::iota(begin, end);
        const auto known = std::ranges::find_if(line, is_here);
        if (known != line.end()) {
            // In front of the first word that the user has, too, and behind each.
            auto at = place_of(*known).at;
            for (const auto i : line) {
                if (is_here(i))
                    at = place_of(i).end();
                else if (is_new[i] && i < *known)
                    add({at, copied[i].at, copied[i + 1].at});
                else if (is_new[i])
                    add({at, copied[i - 1].end(), copied[i].end()});
            }
            line_above = end_of_line(text, place_of(*known).at);
            continue;
        }
        // A line of its own, without words that were deleted here.
        auto at = line_above;
        if (at == no_word) {
            const auto below = std::ranges::find_if(std::views::iota(end, copied.size()), is_here);
            at = below == std::views::iota(end, copied.size()).end()
                     ? text.size()
                     : begin_of_line(text, place_of(*below).at);
        }
        auto last = end;
        while (last > begin && !is_new[last - 1])
            --last;
        for (auto i = begin; i < last; ++i)
            if (is_new[i])
                add({at, copied[i].at, i + 1 < last ? copied[i + 1].at : copied[i].end(), i + 1 == last});
    }
    std::ranges::sort(added, {}, &Addition::order);
    return added;
}

TextOp without_words(std::u16string_view text, std::span<const Word> words,
                     const std::vector<bool>& are_gone) {
    TextOp op;
    const auto remove = [&](std::size_t from, std::size_t to) {
        op.retain(from - op.base_len());
        op.remove(to - from);
    };
    for (std::size_t begin = 0, end = 0; begin < words.size(); begin = end) {
        end = end_of_line(words, begin);
        for (auto i = begin, next = begin; i < end; i = next + 1) {
            next = i;
            while (next < end && are_gone[next])
                ++next;
            if (next == i)
                continue;
            if (next < end)
                remove(words[i].at, words[next].at);
            else if (i > begin)
                remove(words[i - 1].end(), words[end - 1].end());
            else
                remove(begin_of_line(text, words[i].at), end_of_line(text, words[i].at));
        }
    }
    op.retain(text.size() - op.base_len());
    return op;
}

} // namespace velmo::notes
