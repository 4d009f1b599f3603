#include "core/shared_text.h"
#include "core/text.h"

#include <unicode/utf16.h>

#include <algorithm>
#include <span>

/// Everything that compares two texts by the names of their letters.
namespace velmo {
namespace {

/// More spaces than people delete while others write beside them.
constexpr std::size_t most_spaces = 100;

/// Letters that stand one after the other, and which another text either has or lacks.
struct Piece {
    LetterRange letters;
    bool is_common;
};
std::vector<Piece> pieces_of(std::span<const LetterRange> parts, const LetterNames& others) {
    std::vector<Piece> pieces;
    pieces.reserve(parts.size());
    for (auto rest : parts)
        while (rest.size() > 0) {
            const auto next = others.find(rest.first);
            const bool is_common = next != others.ranges().end() && next->first <= rest.first;
            auto end = rest.end;
            if (next != others.ranges().end() && next->first.writer == rest.first.writer)
                end = std::min(end, is_common ? next->end : next->first.count);
            pieces.push_back({{rest.first, end}, is_common});
            rest.first.count = end;
        }
    return pieces;
}

/// Finds letters of a text by their names.
class Places {
public:
    explicit Places(std::span<const LetterRange> parts) {
        std::size_t at = 0;
        m_parts.reserve(parts.size());
        for (const auto& letters : parts) {
            m_parts.push_back({letters, at});
            at += letters.size();
        }
        std::ranges::sort(m_parts, {}, [](const Part& part) { return part.letters.first; });
    }
    struct Place {
        std::size_t at;
        std::uint32_t size; ///< how many letters of the same writer follow there, with this one
    };
    std::optional<Place> find(LetterName name) const {
        const auto next =
            std::ranges::upper_bound(m_parts, name, {}, [](const Part& part) { return part.letters.first; });
        if (next == m_parts.begin() || std::prev(next)->letters.last() < name)
            return std::nullopt;
        const auto& [letters, at] = *std::prev(next);
        return Place{at + (name.count - letters.first.count), letters.end - name.count};
    }

private:
    struct Part {
        LetterRange letters;
        std::size_t at;
    };
    std::vector<Part> m_parts;
};

/// Calls a function for letters that stand in two texts: where they are in each, and how many.
void for_common_letters(std::span<const LetterRange> parts, const LetterNames& others, const Places& places,
                        const auto& function) {
    std::size_t from = 0;
    for (auto [letters, is_common] : pieces_of(parts, others)) {
        while (is_common && letters.size() > 0) {
            const auto [at, size] = *places.find(letters.first);
            const auto count = std::min(size, letters.size());
            function(from, at, count);
            letters.first.count += count;
            from += count;
        }
        from += letters.size();
    }
}

} // namespace

TextOp SharedText::edit_to(const SharedText& later) const {
    auto here = pieces_of(m_parts, later.m_letters), there = pieces_of(later.m_parts, m_letters);
    TextOp op;
    std::size_t at = 0; // in the later text
    auto next = there.begin();
    const auto insert_news = [&] {
        for (; next != there.end() && !next->is_common; ++next) {
            const auto size = next->letters.size();
            op.insert(std::u16string_view(later.m_units).substr(at, size));
            at += size;
        }
    };
    for (auto& [letters, is_common] : here) {
        if (!is_common) {
            op.remove(letters.size());
            continue;
        }
        while (letters.size() > 0) {
            insert_news();
            // Somebody has given letters other places than they had.
            if (next == there.end() || next->letters.first != letters.first)
                return textop::diff(m_units, later.m_units);
            const auto count = std::min(letters.size(), next->letters.size());
            op.retain(count);
            at += count;
            letters.first.count += count;
            next->letters.first.count += count;
            next += next->letters.size() == 0;
        }
    }
    insert_news();
    return op;
}

/// A letter is there if no text knows that it was deleted. Returns false if the texts contradict each other.
/// Even then, everybody gets the same text.
bool SharedText::join(const SharedText& other) {
    const auto deleted = m_seen.without(m_letters), deleted_there = other.m_seen.without(other.m_letters);
    SharedText both;
    both.m_letters = m_letters.without(deleted_there).with(other.m_letters.without(deleted));
    both.m_seen = m_seen.with(other.m_seen);
    both.m_order = m_order.with(other.m_order);
    both.m_parts = both.m_order.sorted(both.m_letters);
    const auto lost = both.m_letters.without(LetterNames(both.m_parts)).ranges();
    both.m_parts.insert(both.m_parts.end(), lost.begin(), lost.end());
    bool agree = lost.empty();
    constexpr char16_t none = 0xffff;
    both.m_units.assign(both.m_letters.size(), none);
    const Places places(both.m_parts);
    for (const SharedText* text : {static_cast<const SharedText*>(this), &other}) {
        std::size_t end = 0;
        for_common_letters(text->m_parts, both.m_letters, places,
                           [&](std::size_t from, std::size_t at, std::size_t count) {
                               agree = agree && at >= end;
                               for (end = at + count; at < end; ++at, ++from) {
                                   auto& unit = both.m_units[at];
                                   const auto same = text->m_units[from];
                                   // Half of a pair that somebody has cut is another letter once it was sent.
                                   agree = agree && (unit == same || unit == none || U16_IS_SURROGATE(unit) ||
                                                     U16_IS_SURROGATE(same));
                                   unit = std::min(unit, same);
                               }
                           });
    }
    both.m_order = both.m_order.of(both.m_letters);
    *this = std::move(both);
    return agree;
}

TextOp SharedText::merge(const SharedText& other) {
    const auto before = *this;
    join(other);
    if (m_letters != before.m_letters && m_letters != other.m_letters)
        keep_words_apart(before, other);
    return before.edit_to(*this);
}

bool SharedText::agrees_with(const SharedText& other) const { return SharedText(*this).join(other); }

SharedText SharedText::with_all_of(const SharedText& other) const {
    auto all = *this, more = other;
    all.m_seen = all.m_letters;
    more.m_seen = more.m_letters;
    all.merge(more);
    return all;
}

bool SharedText::is_known_to(const SharedText& other) const {
    const auto deleted = m_seen.without(m_letters);
    return m_seen.without(other.m_seen).empty() && other.m_letters.without(deleted) == other.m_letters;
}

SharedText SharedText::since(const SharedText& earlier) const {
    SharedText news;
    news.m_letters = m_letters.without(earlier.m_letters);
    news.m_seen = m_seen.without(earlier.m_seen).with(earlier.m_letters.without(m_letters));
    news.m_order = m_order.without(earlier.m_order);
    return news;
}

/// Somebody may delete the space between two words, or a whole line, while somebody else writes beside it.
/// Then the space returns. Everybody gives it the same name, so that there is only one.
void SharedText::keep_words_apart(const SharedText& one, const SharedText& other) {
    const Places ones(one.m_parts), others(other.m_parts);
    // What a text has between two letters, if it has both.
    const auto between = [](const SharedText& text, const Places& places, LetterName left, LetterName right) {
        const auto before = places.find(left), behind = places.find(right);
        return before && behind && before->at < behind->at
                   ? std::optional(std::u16string_view(text.m_units)
                                       .substr(before->at + 1, behind->at - before->at - 1))
                   : std::nullopt;
    };
    const auto begins_line = [](const SharedText& text, const Places& places, LetterName name) {
        const auto place = places.find(name);
        return !place || place->at == 0 || text.m_units[place->at - 1] == '\n';
    };
    // Whether what followed a letter in its line still follows it here.
    const Places all(m_parts);
    const auto ends_line = [&](const SharedText& text, const Places& places, LetterName name) {
        const auto place = places.find(name);
        if (!place || place->at + 1 == text.m_units.size() || text.m_units[place->at + 1] == '\n')
            return true;
        const auto next = all.find(text.name_at(place->at + 1)), here = all.find(name);
        return !next || next->at < here->at ||
               std::u16string_view(m_units).substr(here->at, next->at - here->at).contains(u'\n');
    };
    SharedText spaces;
    std::size_t at = m_parts.empty() ? 0 : m_parts.front().size();
    for (std::size_t index = 1; index < m_parts.size() && spaces.m_units.size() < most_spaces; ++index) {
        const auto before = m_units[at - 1], behind = m_units[at];
        at += m_parts[index].size();
        const auto left = m_parts[index - 1].last(), right = m_parts[index].first;
        const auto here = between(one, ones, left, right), there = between(other, others, left, right);
        if (before == '\n' || behind == '\n' || here == u"" || there == u"")
            continue;
        const bool lost_break = (here && here->contains(u'\n')) || (there && there->contains(u'\n'));
        const bool is_line =
            lost_break || (begins_line(one, ones, right) && begins_line(other, others, right) &&
                           ends_line(one, ones, left) && ends_line(other, others, left));
        if (!is_line && (text::is_space(before) || text::is_space(behind) || text::is_unspaced(before) ||
                         text::is_unspaced(behind) || text::ends_word(behind)))
            continue;
        const char16_t space = is_line ? u'\n' : u' ';
        LetterName name{common_writer({space, left.writer, left.count, right.writer, right.count}), 1};
        if (m_seen.contains(name)) // It stood there before, and was deleted with one of the words.
            name.count = m_seen.find(name)->end;
        if (name.count == UINT32_MAX)
            continue;
        const bool is_behind = m_order.is_behind(right, left);
        // What others add to one of the two lines stays there.
        const auto begins = !is_line    ? LetterPlace::Begins::Word
                            : is_behind ? LetterPlace::Begins::Nothing
                                        : LetterPlace::Begins::Line;
        spaces.m_order.add({name, {is_behind ? right : left, is_behind, begins}});
        spaces.m_units += space;
        spaces.m_parts.push_back({name, name.count + 1});
    }
    if (spaces.m_parts.empty())
        return;
    spaces.m_letters = spaces.m_seen = LetterNames(spaces.m_parts);
    join(spaces);
}

SharedText SharedText::towards(const SharedText& later, std::size_t most) const {
    auto deleted = m_letters.without(later.m_letters).ranges();
    if (deleted.size() > most) {
        deleted.resize(most);
        auto part = *this;
        part.erase(LetterNames(std::move(deleted)));
        return part;
    }
    if (later.m_letters.without(m_letters).size() <= most)
        return later;
    const auto names = later.letter_names();
    std::vector<std::size_t> news; // where letters are that this text lacks
    for (std::size_t at = 0; at < names.size(); ++at)
        if (!m_letters.contains(names[at]))
            news.push_back(at);
    auto taken = most;
    while (taken > 0 && later.m_units[news[taken - 1]] != '\n')
        --taken;
    if (taken == 0) // A single line is longer.
        taken = most - (most > 1 && U16_IS_LEAD(later.m_units[news[most - 1]]));
    std::vector<LetterRange> later_ones;
    for (const auto at : std::span(news).subspan(taken))
        later_ones.push_back({names[at], names[at].count + 1});
    SharedText rest;
    rest.m_seen = LetterNames(std::move(later_ones));
    auto part = later;
    part.join(rest); // as if they had been deleted
    part.m_seen = part.m_seen.without(rest.m_seen);
    return part;
}

} // namespace velmo
