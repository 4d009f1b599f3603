#include "core/shared_text.h"

#include "core/text.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace velmo {
namespace {

/// An edit with more changes than people make at once counts as a single one, from the first to the last.
constexpr std::size_t most_changes = 1000;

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
    if (removed == 0 && inserted.size() > 1 && inserted.starts_with('\n'))
        std::ranges::rotate(inserted, inserted.begin() + 1);
    else if (removed == 0 || !inserted.empty() || text[at] != '\n')
        return;
    ++at;
}

/// A word that takes the place of another one may have some letters in common with it. Somebody else may
/// replace it, too, and must not take them away.
void take_whole_words(Change& change, std::u16string_view units) {
    auto& [at, removed, inserted] = change;
    const auto is_letter = [&](char16_t unit) { return !text::is_space(unit) && !text::is_unspaced(unit); };
    auto begin = at, end = at + removed;
    while (begin > 0 && is_letter(units[begin - 1]))
        --begin;
    while (end < units.size() && is_letter(units[end]))
        ++end;
    if (inserted.empty() || end - begin > 2 * removed)
        return;
    inserted = std::u16string(units.substr(begin, at - begin)) + inserted;
    inserted += units.substr(at + removed, end - at - removed);
    at = begin;
    removed = end - begin;
}

} // namespace

LetterName SharedText::name_at(std::size_t at) const {
    for (const auto& part : m_parts) {
        if (at < part.size())
            return {part.first.writer, part.first.count + static_cast<std::uint32_t>(at)};
        at -= part.size();
    }
    return {};
}

std::vector<LetterName> SharedText::letter_names() const {
    std::vector<LetterName> names;
    names.reserve(m_units.size());
    for (const auto& part : m_parts)
        for (auto name = part.first; name.count < part.end; ++name.count)
            names.push_back(name);
    return names;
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

/// Where to write something. Nothing if it simply goes on with what the same person wrote before.
///
/// A new line doesn't stand behind the last letter of the line above, but behind its first one if possible:
/// then what others add to that line at the same time stays there.
std::optional<LetterPlace> SharedText::place_at(std::size_t at, bool replaces, std::u16string_view inserted,
                                                LetterName next) const {
    auto left = at > 0 ? name_at(at - 1) : LetterName();
    const auto right = name_at(at);
    auto begins = LetterPlace::Begins::Word;
    if (inserted.starts_with('\n')) {
        begins = LetterPlace::Begins::Line;
        const auto line = at > 0 ? m_units.rfind('\n', at - 1) + 1 : 0;
        if (const auto first = name_at(line); line < at && m_order.is_behind(left, first))
            left = first;
    } else if (left == LetterName{next.writer, next.count - 1}) {
        return std::nullopt;
    } else if (at > 0 && !inserted.empty() && !text::is_space(m_units[at - 1]) &&
               !text::is_space(inserted.front())) {
        begins = LetterPlace::Begins::Nothing;
    }
    const auto is_behind = [&](LetterName name) {
        return right != LetterName() && m_order.is_behind(right, name);
    };
    // What is written in place of something stands between what others add in front of that and behind it.
    const LetterName deleted{left.writer, left.count + 1};
    const bool was_deleted = left != LetterName() && begins != LetterPlace::Begins::Line &&
                             m_seen.contains(deleted) && !m_order.begins_run(deleted);
    if (was_deleted && (is_behind(deleted) || !is_behind(left)))
        return LetterPlace{.beside = deleted, .before = true, .begins = LetterPlace::Begins::Line};
    if (is_behind(left)) {
        const auto first = inserted.ends_with('\n') ? LetterPlace::Begins::Nothing : begins;
        return LetterPlace{
            .beside = right, .before = true, .begins = replaces ? LetterPlace::Begins::Line : first};
    }
    return LetterPlace{.beside = left, .begins = begins};
}

void SharedText::write(std::size_t at, std::size_t removed, std::u16string_view inserted, LetterName& next) {
    const auto part = [&](std::size_t index) { return m_parts.begin() + static_cast<std::ptrdiff_t>(index); };
    if (removed > 0) {
        const auto begin = split_at(at), end = split_at(at + removed);
        m_letters = m_letters.without(LetterNames({part(begin), part(end)}));
        m_parts.erase(part(begin), part(end));
        m_units.erase(at, removed);
    }
    if (inserted.empty())
        return;
    // What is gone mustn't stay only because something else stands beside it.
    const auto place = place_at(at, removed > 0, inserted, next);
    const auto begin = split_at(at);
    m_units.insert(at, inserted);
    const LetterRange letters{next, next.count + static_cast<std::uint32_t>(inserted.size())};
    next.count = letters.end;
    if (place)
        m_order.add({letters.first, *place});
    m_letters.add(letters);
    m_seen.add(letters);
    if (!place)
        m_parts[begin - 1].end = letters.end;
    else
        m_parts.insert(part(begin), letters);
}

void SharedText::insert(std::size_t at, std::u16string_view letters, LetterName first) {
    const auto place = *place_at(at, false, letters, {});
    first.writer |= common_writer({place.beside.writer, place.beside.count, place.before,
                                   static_cast<std::uint64_t>(place.begins)}) &
                    LetterName::place_bits;
    write(at, 0, letters, first);
}

void SharedText::erase(const LetterNames& letters) {
    SharedText without_them;
    without_them.m_seen = letters;
    merge(without_them);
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
    if (changes.size() == 1) {
        take_whole_lines(changes.front(), m_units);
        take_whole_words(changes.front(), m_units);
    }
    for (const auto& [at, removed, inserted] : changes | std::views::reverse)
        write(at, removed, inserted, next);
    if (std::ranges::any_of(changes, [](const Change& change) { return change.removed > 0; }))
        m_order = m_order.of(m_letters);
    return true;
}

bool SharedText::apply(const TextOp& op, std::string_view names) {
    std::u16string inserted;
    for (const auto& part : op.parts())
        if (const auto* insert = std::get_if<Insert>(&part))
            inserted += insert->units;
    const auto units = op.apply(m_units);
    const auto news = read(inserted, names, m_order);
    if (!units || !news)
        return false;
    auto later = *this;
    if (!later.join(*news) || later.m_units != *units || (later.is_too_scattered() && !is_too_scattered()))
        return false;
    *this = std::move(later);
    return true;
}

} // namespace velmo
