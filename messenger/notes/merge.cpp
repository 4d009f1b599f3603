#include "messenger/notes/merge.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <vector>

namespace velmo::notes {
namespace {

using Words = std::vector<std::u16string_view>;
constexpr std::size_t none = std::size_t(-1);
/// Texts that differ in more words count as different from the first change to the last: a merge then has
/// that part twice.
constexpr int most_changes = 2000;

/// Each with the white space behind it. Scripts without spaces are taken by the character.
Words words_of(std::u16string_view text) {
    auto stands_alone = [](char16_t unit) { return unit >= 0x3040 && unit < 0xa000; };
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

/// For each word of one text the same word of the other, as many as keep their order; or none. (The greedy
/// way of Myers: quick when little differs, whatever the length.)
std::vector<std::size_t> partners(const Words& from, const Words& to) {
    std::vector<std::size_t> found(from.size(), none);
    std::size_t start = 0, end = 0;
    for (; start < std::min(from.size(), to.size()) && from[start] == to[start]; ++start)
        found[start] = start;
    for (; start + end < std::min(from.size(), to.size()) &&
           from[from.size() - 1 - end] == to[to.size() - 1 - end];
         ++end)
        found[from.size() - 1 - end] = to.size() - 1 - end;
    const int rows = int(from.size() - start - end), columns = int(to.size() - start - end);
    if (rows == 0 || columns == 0)
        return found;

    const int most = std::min(rows + columns, most_changes);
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
                   from[start + std::size_t(row)] == to[start + std::size_t(column)])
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
                    found[start + std::size_t(--row)] = start + std::size_t(--column);
                row = previous_row;
                column = previous_column;
            }
            return found;
        }
    }
    return found;
}

/// How unlikely it is that one text comes from the other. What it lacks counts three times: taken for
/// deleted, it would be lost, while of a version that is too old only deleted words come back.
std::size_t distance(std::u16string_view before, std::u16string_view after) {
    auto from = words_of(before);
    auto same = partners(from, words_of(after));
    std::size_t kept = 0;
    for (std::size_t i = 0; i < from.size(); ++i)
        kept += same[i] == none ? 0 : from[i].size();
    return 3 * (before.size() - kept) + after.size() - kept;
}

} // namespace

std::u16string merge(std::u16string_view common, std::u16string_view mine, std::u16string_view theirs) {
    if (theirs < mine)
        std::swap(mine, theirs);
    auto old = words_of(common), ours = words_of(mine), other = words_of(theirs);
    auto ours_old = partners(ours, old), other_old = partners(other, old), same = partners(other, ours);
    std::vector<bool> we_have(old.size());
    for (auto index : ours_old)
        if (index != none)
            we_have[index] = true;

    std::u16string merged;
    std::size_t next = 0;
    auto add_ours = [&](std::size_t end) {
        for (; next < end; ++next) // A word that was there before is in theirs as well, or they deleted it.
            if (ours_old[next] == none)
                merged += ours[next];
    };
    for (std::size_t i = 0; i < other.size(); ++i) {
        if (same[i] != none) {
            add_ours(same[i]);
            ++next;
            merged += other[i];
        } else if (other_old[i] == none || we_have[other_old[i]]) {
            merged += other[i];
        }
    }
    add_ours(ours.size());
    return merged;
}

std::u16string merge(std::initializer_list<std::u16string_view> versions, std::u16string_view mine,
                     std::u16string_view theirs) {
    return merge(std::ranges::min(versions, {},
                                  [&](std::u16string_view version) { return distance(version, theirs); }),
                 mine, theirs);
}

std::u16string shared(std::u16string_view before, std::u16string_view after) {
    const auto words = words_of(before), later = words_of(after);
    const auto kept = partners(words, later);
    std::u16string both;
    std::size_t next = 0;
    for (std::size_t i = 0; i < words.size(); ++i) {
        if (kept[i] != none)
            next = kept[i] + 1;
        else if (next >= later.size() || !later[next].starts_with(words[i]))
            continue; // Else somebody was in the middle of this word.
        both += words[i];
    }
    return both;
}

TextOp diff(std::u16string_view before, std::u16string_view after) {
    auto from = words_of(before), to = words_of(after);
    auto kept = partners(from, to);
    TextOp op;
    std::size_t next = 0;
    for (std::size_t i = 0; i < from.size(); ++i) {
        if (kept[i] == none) {
            op.remove(from[i].size());
            continue;
        }
        for (; next < kept[i]; ++next)
            op.insert(to[next]);
        op.retain(from[i].size());
        ++next;
    }
    for (; next < to.size(); ++next)
        op.insert(to[next]);
    return op;
}

} // namespace velmo::notes
