#include "messenger/notes/changed_lines.h"

#include <unicode/utf16.h>

#include <algorithm>
#include <map>
#include <span>

namespace velmo::notes {
namespace {

/// How many lines are searched for one that was changed.
constexpr std::size_t most_compared = 20;

using Lines = std::vector<std::u16string_view>;

Lines lines_of(std::u16string_view text) {
    Lines lines;
    while (!text.empty()) {
        const auto end = std::min(text.find(u'\n'), text.size() - 1) + 1;
        lines.push_back(text.substr(0, end));
        text.remove_prefix(end);
    }
    return lines;
}

/// Lines that stand once in each text, in an order that both have.
std::vector<std::pair<std::size_t, std::size_t>> common_lines(const Lines& before, const Lines& after) {
    struct Places {
        std::size_t before = 0, after = 0, in_before = 0, in_after = 0;
    };
    std::map<std::u16string_view, Places> places;
    for (std::size_t i = 0; i < before.size(); ++i)
        places[before[i]].before = i, ++places[before[i]].in_before;
    for (std::size_t i = 0; i < after.size(); ++i)
        places[after[i]].after = i, ++places[after[i]].in_after;

    // The longest row of lines whose places rise in both texts. For each length, this knows the row that ends
    // first.
    struct Link {
        std::size_t before, after;
        const Link* previous;
    };
    std::vector<Link> links;
    links.reserve(before.size());
    std::vector<const Link*> ends;
    for (std::size_t i = 0; i < before.size(); ++i) {
        const auto& place = places[before[i]];
        if (place.in_before != 1 || place.in_after != 1)
            continue;
        const auto end = std::ranges::lower_bound(ends, place.after, {}, &Link::after);
        links.push_back({i, place.after, end == ends.begin() ? nullptr : *std::prev(end)});
        if (end == ends.end())
            ends.push_back(&links.back());
        else
            *end = &links.back();
    }
    std::vector<std::pair<std::size_t, std::size_t>> common;
    for (const auto* link = ends.empty() ? nullptr : ends.back(); link; link = link->previous)
        common.emplace_back(link->before, link->after);
    std::ranges::reverse(common);
    return common;
}

/// The edit from a line to a longer one that has all of its letters. Nothing if they are two lines that are
/// only alike.
std::optional<TextOp> grown(std::u16string_view before, std::u16string_view after) {
    if (before.size() * 2 < after.size())
        return std::nullopt;
    TextOp op;
    while (!after.empty()) { // Half of a pair isn't text.
        const auto character = after.substr(0, U16_IS_LEAD(after.front()) ? 2 : 1);
        if (before.substr(op.base_len()).starts_with(character))
            op.retain(character.size());
        else
            op.insert(character);
        after.remove_prefix(character.size());
    }
    return op.base_len() == before.size() ? std::optional(op) : std::nullopt;
}

/// The edit from one line to another if somebody only added something, or only deleted something.
std::optional<TextOp> changed_line(std::u16string_view before, std::u16string_view after) {
    if (before.size() <= after.size())
        return grown(before, after);
    const auto back = grown(after, before);
    if (!back)
        return std::nullopt;
    TextOp op;
    for (const auto& part : back->parts())
        if (const auto* insert = std::get_if<Insert>(&part))
            op.remove(insert->units.size());
        else
            op.retain(std::get<Retain>(part).count);
    return op;
}

void append(TextOp& op, const TextOp& next) {
    for (const auto& part : next.parts())
        if (const auto* insert = std::get_if<Insert>(&part))
            op.insert(insert->units);
        else if (const auto* removed = std::get_if<Delete>(&part))
            op.remove(removed->count);
        else
            op.retain(std::get<Retain>(part).count);
}

void add_changes(TextOp& op, std::span<const std::u16string_view> before,
                 std::span<const std::u16string_view> after) {
    for (const auto line : before) {
        std::optional<TextOp> change;
        std::size_t skipped = 0;
        for (; !change && skipped < std::min(after.size(), most_compared); ++skipped)
            change = changed_line(line, after[skipped]);
        if (!change) {
            op.remove(line.size());
            continue;
        }
        for (const auto added : after.first(skipped - 1))
            op.insert(added);
        append(op, *change);
        after = after.subspan(skipped);
    }
    for (const auto line : after)
        op.insert(line);
}

/// Both texts end with a line break here, so that a last line can be followed by others.
TextOp changed_whole_lines(const std::u16string& before, const std::u16string& after) {
    const auto old = lines_of(before), now = lines_of(after);
    TextOp op;
    std::size_t i = 0, j = 0;
    for (const auto& [line, place] : common_lines(old, now)) {
        add_changes(op, std::span(old).subspan(i, line - i), std::span(now).subspan(j, place - j));
        op.retain(old[line].size());
        i = line + 1;
        j = place + 1;
    }
    add_changes(op, std::span(old).subspan(i), std::span(now).subspan(j));
    return op;
}

/// The same edit for texts that lack this last line break.
TextOp without_last_break(const TextOp& op) {
    TextOp result;
    std::uint64_t old = op.base_len(), now = op.target_len(); // what is left of each text
    for (const auto& part : op.parts()) {
        if (const auto* insert = std::get_if<Insert>(&part)) {
            now -= insert->units.size();
            result.insert(std::u16string_view(insert->units).substr(0, insert->units.size() - (now == 0)));
            continue;
        }
        const auto* kept = std::get_if<Retain>(&part);
        const auto count = kept ? kept->count : std::get<Delete>(part).count;
        old -= count;
        now -= kept ? count : 0;
        if (!kept) {
            result.remove(count - (old == 0));
            continue;
        }
        result.retain(count - (old == 0 || now == 0));
        if (old == 0 && now > 0)
            result.insert(u"\n");
        else if (old > 0 && now == 0)
            result.remove(1);
    }
    return result;
}

TextOp additions(const TextOp& op) {
    TextOp result;
    for (const auto& part : op.parts())
        if (const auto* insert = std::get_if<Insert>(&part))
            result.insert(insert->units);
        else if (const auto* removed = std::get_if<Delete>(&part))
            result.retain(removed->count);
        else
            result.retain(std::get<Retain>(part).count);
    return result;
}

} // namespace

TextOp changed_lines(std::u16string_view before, std::u16string_view after) {
    return without_last_break(
        changed_whole_lines(std::u16string(before) + u'\n', std::u16string(after) + u'\n'));
}

TextOp added_lines(std::u16string_view before, std::u16string_view after) {
    return without_last_break(
        additions(changed_whole_lines(std::u16string(before) + u'\n', std::u16string(after) + u'\n')));
}

} // namespace velmo::notes
