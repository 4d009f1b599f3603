#include "core/shared_text.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <utility>

namespace velmo {
namespace {

/// An edit with more changes than people make at once counts as a single one, from the first to the last.
constexpr std::size_t most_changes = 1000;

/// How many parts of a line are looked at to find its beginning.
constexpr int most_steps = 100;

bool is_space(char16_t unit) { return u_isUWhiteSpace(unit); }

/// Something that is inserted or deleted, and where.
struct Change {
    std::size_t at = 0, removed = 0;
    std::u16string inserted{};
};
std::vector<Change> changes_of(const TextOp& op) {
    std::vector<Change> changes;
    std::size_t at = 0;
    bool is_new = true;
    for (const auto& part : op.parts()) {
        if (const auto* kept = std::get_if<Retain>(&part)) {
            at += kept->count;
            is_new = true;
            continue;
        }
        if (std::exchange(is_new, false))
            changes.push_back({.at = at});
        if (const auto* insert = std::get_if<Insert>(&part)) {
            changes.back().inserted += insert->units;
        } else {
            changes.back().removed += std::get<Delete>(part).count;
            at += std::get<Delete>(part).count;
        }
    }
    return changes;
}

/// A line break belongs to the line that it ends. Inserting "\ntea" behind a line looks the same to the user
/// as inserting "tea\n" in front of the next one, and so does deleting it. Then this changes whole lines:
/// what others write beside them stays a line of its own.
void take_whole_lines(Change& change, std::u16string_view text) {
    auto& [at, removed, inserted] = change;
    if (at + removed == text.size() || text[at + removed] != '\n')
        return;
    if (removed == 0 && inserted.starts_with('\n'))
        std::ranges::rotate(inserted, inserted.begin() + 1);
    else if (removed == 0 || !inserted.empty() || text[at] != '\n')
        return;
    ++at;
}

} // namespace

/// The part that a letter belongs to, and where it begins.
std::pair<LetterRange, std::size_t> SharedText::part_at(std::size_t at) const {
    std::size_t begin = 0;
    for (const auto& part : m_parts) {
        if (at < begin + part.size())
            return {part, begin};
        begin += part.size();
    }
    return {{}, begin};
}

LetterName SharedText::name_at(std::size_t at) const {
    const auto [part, begin] = part_at(at);
    if (part.size() == 0)
        return {};
    return {part.first.writer, part.first.count + static_cast<std::uint32_t>(at - begin)};
}

std::vector<LetterName> SharedText::names_at(std::span<const std::size_t> places) const {
    std::vector<LetterName> names;
    names.reserve(places.size());
    std::size_t begin = 0;
    auto part = m_parts.begin();
    for (const auto at : places) {
        for (; part != m_parts.end() && at >= begin + part->size(); ++part)
            begin += part->size();
        names.push_back(
            part == m_parts.end()
                ? LetterName()
                : LetterName{part->first.writer, part->first.count + static_cast<std::uint32_t>(at - begin)});
    }
    return names;
}

LetterNames SharedText::deleted_by(const TextOp& op) const {
    std::vector<LetterRange> deleted;
    auto part = m_parts.begin();
    std::uint32_t taken = 0; // of this part
    for (const auto& step : op.parts()) {
        const auto* kept = std::get_if<Retain>(&step);
        const auto* removed = std::get_if<Delete>(&step);
        for (auto left = kept ? kept->count : removed ? removed->count : 0; left > 0;) {
            const auto count =
                static_cast<std::uint32_t>(std::min<std::uint64_t>(left, part->size() - taken));
            const auto from = part->first.count + taken;
            if (removed)
                deleted.push_back({{part->first.writer, from}, from + count});
            left -= count;
            taken += count;
            if (taken == part->size()) {
                ++part;
                taken = 0;
            }
        }
    }
    return LetterNames(std::move(deleted));
}

/// Returns the index of the part that begins there.
std::size_t SharedText::split_at(std::size_t at) {
    std::size_t index = 0;
    for (; at > 0 && at >= m_parts[index].size(); ++index)
        at -= m_parts[index].size();
    if (at == 0)
        return index;
    auto rest = m_parts[index];
    rest.first.count += static_cast<std::uint32_t>(at);
    m_parts[index].end = rest.first.count;
    m_parts.insert(m_parts.begin() + static_cast<std::ptrdiff_t>(index) + 1, rest);
    return index + 1;
}

void SharedText::replace(std::size_t at, std::size_t removed, std::u16string_view inserted,
                         const LetterRange& letters, const std::optional<LetterPlace>& run) {
    const auto begin = split_at(at), end = split_at(at + removed);
    const auto part = [&](std::size_t index) { return m_parts.begin() + static_cast<std::ptrdiff_t>(index); };
    if (removed > 0) {
        m_letters = m_letters.without(LetterNames({part(begin), part(end)}));
        m_parts.erase(part(begin), part(end));
    }
    m_units.replace(at, removed, inserted);
    if (letters.size() > 0) {
        if (run)
            m_order.add({letters.first, *run});
        m_parts.insert(part(begin), letters);
        m_letters.add(letters);
        m_seen.add(letters);
    }
    for (const auto index : {begin + (letters.size() > 0), begin}) // what was split, or goes on
        if (index > 0 && index < m_parts.size() &&
            m_parts[index - 1].first.writer == m_parts[index].first.writer &&
            m_parts[index - 1].end == m_parts[index].first.count &&
            !m_order.begins_run(m_parts[index].first)) {
            m_parts[index - 1].end = m_parts[index].end;
            m_parts.erase(part(index));
        }
}

/// Where to write something. Nothing if it simply goes on with what the same person wrote before.
///
/// A new line doesn't stand behind the last letter of the line above, but behind its first one if possible:
/// then what others add to that line at the same time stays there.
std::optional<LetterPlace> SharedText::place_at(std::size_t at, std::size_t removed,
                                                std::u16string_view inserted, LetterName next) const {
    auto left = at > 0 ? name_at(at - 1) : LetterName();
    const auto right = name_at(at + removed);
    const bool begins_line = inserted.starts_with('\n');
    if (begins_line) {
        const auto line = at > 0 ? m_units.rfind('\n', at - 1) + 1 : 0;
        auto back = at;
        for (int steps = 0; back > line && steps < most_steps; ++steps) {
            const auto [part, first] = part_at(back - 1);
            back = std::max(first, line);
            const LetterName begin{part.first.writer,
                                   part.first.count + static_cast<std::uint32_t>(back - first)};
            if (m_order.is_behind(left, begin))
                left = begin;
        }
    }
    auto place = m_order.between(left, right);
    if (begins_line)
        place.begins = LetterPlace::Begins::Line;
    else if (left == LetterName{next.writer, next.count - 1})
        return std::nullopt;
    else if (at > 0 && !inserted.empty() && !is_space(m_units[at - 1]) && !is_space(inserted.front()))
        place.begins = LetterPlace::Begins::Nothing;
    return place;
}

void SharedText::write(std::size_t at, std::size_t removed, std::u16string_view inserted, LetterName& next) {
    const LetterRange letters{next, next.count + static_cast<std::uint32_t>(inserted.size())};
    replace(at, removed, inserted, letters, place_at(at, removed, inserted, next));
    next.count = letters.end;
}

void SharedText::insert(std::size_t at, std::u16string_view letters, LetterName first) {
    const auto place = place_at(at, 0, letters, {});
    // Whoever writes the same letters elsewhere, or begins with another one, gives them other names.
    std::uint64_t hash = place->before * 4U + static_cast<unsigned>(place->begins);
    for (const std::uint64_t part :
         {place->beside.writer, std::uint64_t(place->beside.count), std::uint64_t(first.count)}) {
        hash = (hash ^ part) * 0x9E3779B97F4A7C15;
        hash ^= hash >> 32;
    }
    first.writer |= 1 + hash % LetterName::places;
    const LetterRange names{first, first.count + static_cast<std::uint32_t>(letters.size())};
    if (m_seen.within(names).empty())
        replace(at, 0, letters, names, place);
}

bool SharedText::has_too_long_names() const {
    constexpr std::size_t longest_part = 50; // no need to write them if there are few
    return parts() * longest_part > longest_names && names().size() > longest_names;
}

bool SharedText::is_unused(LetterName next) const {
    const auto is_later = [&](LetterName name) { return name.writer == next.writer && name >= next; };
    const auto later = m_seen.find(next);
    return (later == m_seen.ranges().end() || later->first.writer != next.writer) &&
           std::ranges::none_of(m_order.runs(), [&](const LetterRun& run) {
               return is_later(run.first) || is_later(run.place.beside);
           });
}

bool SharedText::edit(const TextOp& op, LetterName& next) {
    if (op.base_len() != m_units.size())
        return false;
    auto changes = changes_of(op);
    if (changes.size() > most_changes)
        changes = changes_of(textop::diff(m_units, *op.apply(m_units)));
    if (changes.size() == 1)
        take_whole_lines(changes.front(), m_units);
    for (auto change = changes.rbegin(); change != changes.rend(); ++change)
        write(change->at, change->removed, change->inserted, next);
    if (std::ranges::any_of(changes, [](const Change& change) { return change.removed > 0; }))
        m_order = m_order.of(m_letters);
    return true;
}

bool SharedText::apply(const TextOp& op, const NewNames& names) {
    if (op.base_len() != m_units.size() || names.letters.without(m_seen) != names.letters)
        return false;
    const bool had_too_long_names = has_too_long_names();
    if (had_too_long_names && !names.letters.empty())
        return false;
    if (apply_simply(op, names))
        return true;
    SharedText text;
    text.m_units = *op.apply(m_units);
    text.m_letters = m_letters.without(deleted_by(op)).with(names.letters);
    auto order = m_order.with(names.order);
    auto sorted = order.sorted(text.m_letters);
    if (!sorted || text.m_letters.size() != text.m_units.size())
        return false;
    text.m_parts = std::move(*sorted);
    text.m_order = order.of(text.m_letters);
    text.m_seen = m_seen.with(names.seen);
    if (edit_to(text) != op || text.parts() > std::max(most_parts, parts()) ||
        (!had_too_long_names && text.has_too_long_names()))
        return false;
    *this = std::move(text);
    return true;
}

/// Somebody typed or deleted something in one place. Then there is no need to sort all letters, and a long
/// text is as fast as a short one.
bool SharedText::apply_simply(const TextOp& op, const NewNames& names) {
    const auto changes = changes_of(op);
    const auto& runs = names.order.runs();
    if (parts() + 2 > most_parts || changes.size() != 1 || names.letters.ranges().size() > 1 ||
        runs.size() > 1)
        return false;
    const auto& [at, removed, inserted] = changes.front();
    if (names.letters.size() != inserted.size())
        return false;
    LetterRange letters;
    std::optional<LetterPlace> place;
    if (!inserted.empty()) {
        letters = names.letters.ranges().front();
        place = place_at(at, removed, inserted, letters.first);
        if (place ? runs.empty() || runs.front() != LetterRun{letters.first, *place} : !runs.empty())
            return false;
        // Nobody has written anything beside these letters yet.
        if (const auto later = m_seen.find(letters.first);
            later != m_seen.ranges().end() && later->first.writer == letters.first.writer)
            return false;
    }
    replace(at, removed, inserted, letters, place);
    m_seen = m_seen.with(names.seen);
    if (removed > 0)
        m_order = m_order.of(m_letters);
    return true;
}

} // namespace velmo
