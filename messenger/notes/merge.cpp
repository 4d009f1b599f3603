#include "messenger/notes/merge.h"

#include "messenger/notes/words.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <set>
#include <span>
#include <tuple>
#include <vector>

namespace velmo::notes {
namespace {

/// The white space behind a word that both sides have: what one of them changed, or the longer.
std::u16string_view space_of(std::u16string_view before, std::u16string_view one, std::u16string_view other) {
    if (one == before || other == before)
        return one == before ? other : one;
    return std::max(one, other, [](auto left, auto right) {
        return std::tuple(left.size(), left) < std::tuple(right.size(), right);
    });
}

/// Adds a word of a text. Words that stood apart there don't grow together here.
void add(std::u16string& merged, const Words& text, std::size_t index, std::u16string_view space) {
    const auto word = bare(text[index]);
    if (word.empty() && !merged.empty())
        return; // what a text begins with
    if (!merged.empty() && !u_isUWhiteSpace(merged.back())) {
        const auto gap = index == 0 ? u"\n" : space_behind(text[index - 1]);
        const bool one_word = gap.empty() && !stands_alone(merged.back()) && !stands_alone(word.front());
        merged += one_word ? u" " : gap;
    }
    merged.append(word).append(space);
}

/// People who write apart use the same words. Between two old words, new ones count as the same only when one
/// side has nothing else there. `same` holds the partners of the other side's words in ours; the other two
/// those of either side in the text that both come from.
void forget_chance(std::span<std::size_t> same, std::span<const std::size_t> ours_old,
                   std::span<const std::size_t> other_old) {
    const auto without = [](std::span<const std::size_t> partners) {
        return static_cast<std::size_t>(std::ranges::count(partners, none));
    };
    std::size_t from = 0, ours_from = 0;
    for (std::size_t to = 0; to <= same.size(); ++to) {
        const bool at_end = to == same.size();
        if (!at_end && (same[to] == none || other_old[to] == none))
            continue;
        const auto ours_to = at_end ? ours_old.size() : same[to];
        const auto here = same.subspan(from, to - from);
        const auto written = without(other_old.subspan(from, here.size())),
                   we_wrote = without(ours_old.subspan(ours_from, ours_to - ours_from));
        if (here.size() - without(here) < std::min(written, we_wrote))
            std::ranges::fill(here, none);
        from = to + 1;
        ours_from = ours_to + 1;
    }
}

} // namespace

std::u16string merge(std::u16string_view common, std::u16string_view mine, std::u16string_view theirs) {
    if (theirs < mine)
        std::swap(mine, theirs);
    const auto old = words_of(common), ours = words_of(mine), other = words_of(theirs);
    const auto ours_old = partners(bare(ours), bare(old)), other_old = partners(bare(other), bare(old));
    auto same = partners(bare(other), bare(ours));
    for (std::size_t i = 0; i < other.size(); ++i)
        if (same[i] != none && other_old[i] != ours_old[same[i]])
            same[i] = none; // a new word that is like an old one
    forget_chance(same, ours_old, other_old);
    const auto found_in = [](const std::vector<std::size_t>& partners, std::size_t size) {
        std::vector<bool> found(size);
        for (auto index : partners)
            if (index != none)
                found[index] = true;
        return found;
    };
    const auto we_have = found_in(ours_old, old.size()), they_have = found_in(same, ours.size());

    std::u16string merged;
    std::size_t next = 0;
    auto add_ours = [&](std::size_t end) {
        for (; next < end; ++next) // A word that was there before is in theirs as well, or they deleted it.
            if (ours_old[next] == none)
                add(merged, ours, next, space_behind(ours[next]));
    };
    for (std::size_t i = 0; i < other.size(); ++i) {
        const auto space = space_behind(other[i]);
        if (same[i] != none) {
            add_ours(same[i]);
            ++next;
            const auto before = other_old[i] == none ? u"" : space_behind(old[other_old[i]]);
            add(merged, other, i, space_of(before, space_behind(ours[same[i]]), space));
        } else if (other_old[i] == none || we_have[other_old[i]]) {
            add(merged, other, i, space);
        } else { // We deleted it, and may have written something in its place.
            auto end = next;
            while (end < ours.size() && ours_old[end] == none && !they_have[end])
                ++end;
            add_ours(end);
        }
    }
    add_ours(ours.size());
    return merged;
}

std::u16string with_arrived(std::u16string_view common, std::u16string_view edited,
                            std::u16string_view theirs) {
    const auto old = words_of(common), now = words_of(edited);
    const auto kept = partners(bare(old), bare(now)), arrived = partners(bare(now), bare(words_of(theirs)));
    std::u16string both;
    std::size_t next = 0;
    auto add_arrived = [&](std::size_t end) {
        for (; next < end; ++next)
            if (arrived[next] != none)
                (both += bare(now[next])) += u' ';
    };
    for (std::size_t i = 0; i < old.size(); ++i) {
        if (kept[i] != none) {
            add_arrived(kept[i]);
            ++next;
        }
        (both += bare(old[i])) += u' ';
    }
    add_arrived(now.size());
    return both;
}

std::u16string shared(std::u16string_view before, std::u16string_view after) {
    return shared(before, std::vector{after});
}

std::u16string shared(std::u16string_view before, const std::vector<std::u16string_view>& later) {
    const auto words = words_of(before);
    std::vector<bool> found(words.size());
    for (const auto text : later) {
        const auto there = words_of(text);
        const auto kept = partners(bare(words), bare(there));
        std::size_t next = 0;
        for (std::size_t i = 0; i < words.size(); ++i)
            if (kept[i] != none) {
                next = kept[i] + 1;
                found[i] = true;
            } else if (next < there.size() && there[next].starts_with(bare(words[i]))) {
                found[i] = true; // Somebody was in the middle of this word.
            }
    }
    std::u16string both;
    for (std::size_t i = 0; i < words.size(); ++i)
        if (found[i])
            both += words[i];
    return both;
}

bool has_all_words(std::u16string_view text, std::u16string_view of) {
    auto words = bare(words_of(text)), wanted = bare(words_of(of));
    std::ranges::sort(words);
    std::ranges::sort(wanted);
    return std::ranges::includes(words, wanted);
}

bool write_the_same(const TextOp& one, const TextOp& other) {
    const auto written = [](const TextOp& op) {
        std::set<std::u16string_view> words;
        for (const auto& part : op.parts())
            if (const auto* insert = std::get_if<Insert>(&part))
                for (const auto word : words_of(insert->units))
                    words.insert(bare(word));
        words.erase(u"");
        return words;
    };
    const auto theirs = written(other);
    return std::ranges::any_of(written(one), [&](auto word) { return theirs.contains(word); });
}

TextOp diff(std::u16string_view before, std::u16string_view after) {
    const auto from = words_of(before), to = words_of(after);
    const auto kept = partners(bare(from), bare(to));
    TextOp op;
    std::size_t next = 0;
    for (std::size_t i = 0; i < from.size(); ++i) {
        if (kept[i] == none) {
            op.remove(from[i].size());
            continue;
        }
        for (; next < kept[i]; ++next)
            op.insert(to[next]);
        const auto old_space = space_behind(from[i]), space = space_behind(to[next++]);
        op.retain(bare(from[i]).size());
        if (space == old_space) {
            op.retain(space.size());
        } else {
            op.insert(space);
            op.remove(old_space.size());
        }
    }
    for (; next < to.size(); ++next)
        op.insert(to[next]);
    return op;
}

} // namespace velmo::notes
