#include "core/shared_text.h"

#include <unicode/uchar.h>
#include <unicode/utf16.h>

#include <algorithm>
#include <map>
#include <ranges>
#include <span>

/// Everything that compares two texts by the names of their letters.
namespace velmo {
namespace {

/// How many parts of a line are searched for its end.
constexpr int most_steps = 100;

bool is_space(char16_t unit) { return u_isUWhiteSpace(unit); }

/// Half of a pair that somebody has cut is another letter once it was sent.
bool read_alike(std::u16string_view one, std::u16string_view other) {
    return one == other || textop::utf16_to_string(one) == textop::utf16_to_string(other);
}

/// What a letter is to another text.
enum class Letter : std::uint8_t { There, New, Deleted };

/// Letters of a text that stand one after the other, and are all the same to another text.
struct Piece {
    LetterRange letters;
    std::size_t at;
    Letter is;
};
std::vector<Piece> pieces_of(std::span<const LetterRange> parts, std::size_t at, const LetterNames& there,
                             const LetterNames& seen) {
    std::vector<Piece> pieces;
    pieces.reserve(parts.size());
    for (auto rest : parts)
        while (rest.size() > 0) {
            auto end = rest.end;
            const auto is_in = [&](const LetterNames& names) {
                const auto next = names.find(rest.first);
                if (next == names.ranges().end() || next->first.writer != rest.first.writer)
                    return false;
                const bool is_here = next->first <= rest.first;
                end = std::min(end, is_here ? next->end : next->first.count);
                return is_here;
            };
            const auto is = is_in(there) ? Letter::There : is_in(seen) ? Letter::Deleted : Letter::New;
            pieces.push_back({{rest.first, end}, at, is});
            at += end - rest.first.count;
            rest.first.count = end;
        }
    return pieces;
}

/// Goes through the pieces of a text, and can take one in several steps.
class Walk {
public:
    explicit Walk(std::span<const Piece> pieces) : m_rest(pieces) { begin(); }

    bool is_at(Letter letter) const { return !m_rest.empty() && m_piece.is == letter; }
    bool at_end() const { return m_rest.empty(); }
    const Piece& here() const { return m_piece; }
    Piece take(std::uint32_t most) {
        auto taken = m_piece;
        taken.letters.end = taken.letters.first.count + std::min(most, taken.letters.size());
        m_piece.letters.first.count = taken.letters.end;
        m_piece.at += taken.letters.size();
        if (m_piece.letters.size() == 0) {
            m_rest = m_rest.subspan(1);
            begin();
        }
        return taken;
    }
    Piece take() { return take(m_piece.letters.size()); }

private:
    void begin() {
        if (!m_rest.empty())
            m_piece = m_rest.front();
    }

    std::span<const Piece> m_rest;
    Piece m_piece{};
};

/// Most of two texts is usually the same, and needs no closer look.
struct CommonParts {
    std::size_t first = 0, last = 0; ///< how many at the beginning and at the end
    std::size_t begin = 0, end = 0;  ///< how many letters these are
};
CommonParts common_parts(std::span<const LetterRange> one, std::span<const LetterRange> other) {
    CommonParts common;
    const auto shorter = std::min(one.size(), other.size());
    for (; common.first < shorter && one[common.first] == other[common.first]; ++common.first)
        common.begin += one[common.first].size();
    for (; common.last < shorter - common.first &&
           one[one.size() - common.last - 1] == other[other.size() - common.last - 1];
         ++common.last)
        common.end += one[one.size() - common.last - 1].size();
    return common;
}

} // namespace

struct SharedText::Comparison {
    CommonParts common;
    std::vector<Piece> ones, others; ///< what is between the common parts

    Comparison(const SharedText& one, const SharedText& other)
        : common(common_parts(one.m_parts, other.m_parts)), ones(between(one, other)),
          others(between(other, one)) {}

private:
    std::vector<Piece> between(const SharedText& text, const SharedText& other) const {
        const std::span parts(text.m_parts);
        return pieces_of(parts.subspan(common.first, parts.size() - common.first - common.last), common.begin,
                         other.m_letters, other.m_seen);
    }
};

std::optional<TextOp> SharedText::edit_to(const SharedText& later) const {
    const Comparison compared(*this, later);
    Walk old(compared.ones), now(compared.others);
    TextOp op;
    op.retain(compared.common.begin);
    while (!old.at_end() || !now.at_end()) {
        if (!old.at_end() && !old.is_at(Letter::There)) {
            op.remove(old.take().letters.size());
        } else if (!now.at_end() && !now.is_at(Letter::There)) {
            const auto piece = now.take();
            op.insert(std::u16string_view(later.m_units).substr(piece.at, piece.letters.size()));
        } else {
            if (old.at_end() || now.at_end() || old.here().letters.first != now.here().letters.first)
                return std::nullopt;
            const auto kept = old.take(now.here().letters.size()).letters.size();
            now.take(kept);
            op.retain(kept);
        }
    }
    op.retain(compared.common.end);
    return op;
}

/// Between two letters that both texts have, usually only one of them has something new. Otherwise, the order
/// of all letters decides.
std::optional<TextOp> SharedText::take_in(const SharedText& other) {
    const Comparison compared(*this, other);
    const auto& common = compared.common;
    const std::u16string_view units(m_units), others(other.m_units);
    // If not, a name was used twice.
    if (!read_alike(units.substr(0, common.begin), others.substr(0, common.begin)) ||
        !read_alike(units.substr(units.size() - common.end), others.substr(others.size() - common.end)))
        return std::nullopt;
    const auto new_in = [](const std::vector<Piece>& pieces) {
        std::vector<LetterRange> letters;
        for (const auto& piece : pieces)
            if (piece.is == Letter::New)
                letters.push_back(piece.letters);
        return LetterNames(std::move(letters));
    };
    const auto mine = new_in(compared.ones), theirs = new_in(compared.others);
    auto order = m_order;
    std::vector<LetterRange> sorted;
    if (!theirs.empty()) {
        order = m_order.with(other.m_order);
        if (!mine.empty()) {
            auto both = order.sorted(mine.with(theirs));
            if (!both)
                return std::nullopt;
            sorted = std::move(*both);
        }
    }

    TextOp op;
    SharedText merged;
    const auto add = [&](const SharedText& text, const Piece& piece) {
        auto& parts = merged.m_parts;
        const auto& letters = piece.letters;
        if (!parts.empty() && parts.back().first.writer == letters.first.writer &&
            parts.back().end == letters.first.count && !order.begins_run(letters.first))
            parts.back().end = letters.end;
        else
            parts.push_back(letters);
        merged.m_units += std::u16string_view(text.m_units).substr(piece.at, letters.size());
    };
    const auto keep = [&](const Piece& piece) {
        add(*this, piece);
        op.retain(piece.letters.size());
    };
    const auto insert = [&](const Piece& piece) {
        add(other, piece);
        op.insert(std::u16string_view(other.m_units).substr(piece.at, piece.letters.size()));
    };
    const auto keep_common = [&](std::size_t first, std::size_t count, std::size_t at) {
        for (const auto& letters : std::span(m_parts).subspan(first, count)) {
            keep({letters, at, Letter::There});
            at += letters.size();
        }
    };

    keep_common(0, common.first, 0);
    bool any_deleted = false;
    auto next = sorted.begin();
    Walk here(compared.ones), there(compared.others);
    while (!here.at_end() || !there.at_end()) {
        if (here.is_at(Letter::Deleted)) {
            op.remove(here.take().letters.size());
            any_deleted = true;
        } else if (there.is_at(Letter::Deleted)) {
            there.take();
            any_deleted = true;
        } else if (next != sorted.end() && (here.is_at(Letter::New) || there.is_at(Letter::New))) {
            const bool is_mine = here.is_at(Letter::New) && here.here().letters.first == next->first;
            if (!is_mine && !(there.is_at(Letter::New) && there.here().letters.first == next->first))
                return std::nullopt;
            const auto piece = is_mine ? here.take(next->size()) : there.take(next->size());
            is_mine ? keep(piece) : insert(piece);
            next->first.count = piece.letters.end;
            next += next->size() == 0;
        } else if (here.is_at(Letter::New)) {
            keep(here.take());
        } else if (there.is_at(Letter::New)) {
            insert(there.take());
        } else {
            if (here.at_end() || there.at_end() || here.here().letters.first != there.here().letters.first)
                return std::nullopt;
            const auto piece = here.take(there.here().letters.size());
            const auto size = piece.letters.size();
            if (!read_alike(units.substr(piece.at, size), others.substr(there.take(size).at, size)))
                return std::nullopt;
            keep(piece);
        }
    }
    keep_common(m_parts.size() - common.last, common.last, m_units.size() - common.end);

    merged.m_letters = m_letters.without(other.m_seen.without(other.m_letters)).with(theirs);
    // Somebody may have named letters so that they would be read in another order.
    const bool is_certain = m_order.agrees_with(other.m_order) && (theirs.empty() || goes_on(other.m_order));
    if (!is_certain && order.sorted(merged.m_letters) != merged.m_parts)
        return std::nullopt;
    merged.m_seen = m_seen.with(other.m_seen);
    merged.m_order = any_deleted ? order.of(merged.m_letters) : std::move(order);
    *this = std::move(merged);
    return op;
}

/// Whether all runs that this text lacks begin behind everything that it knows of their writers.
bool SharedText::goes_on(const LetterOrder& order) const {
    std::vector<LetterRun> news;
    std::ranges::set_difference(order.runs(), m_order.runs(), std::back_inserter(news), {}, &LetterRun::first,
                                &LetterRun::first);
    return std::ranges::none_of(news, [&](const LetterRun& run) {
        const auto later = m_seen.find(run.first);
        return later != m_seen.ranges().end() && later->first.writer == run.first.writer;
    });
}

namespace {

std::vector<LetterRange> made_up(const LetterNames& names) {
    std::vector<LetterRange> some;
    for (const auto& letters : names.ranges())
        if (letters.first.is_made_up())
            some.push_back(letters);
    return some;
}

} // namespace

LetterNames SharedText::seen_anywhere() const {
    auto ranges = m_seen.ranges();
    for (auto& letters : ranges)
        letters.first = letters.first.anywhere();
    return LetterNames(std::move(ranges));
}

bool SharedText::has_made_up_for(const SharedText& other) const {
    return !made_up(m_letters.without(other.m_seen)).empty();
}

/// Made-up letters that the other text has under another name, or has deleted under one. Of several names,
/// both texts keep the smallest.
LetterNames SharedText::given_other_names(const SharedText& other) const {
    const auto mine = made_up(m_letters.without(other.m_seen));
    if (mine.empty())
        return {};
    const auto theirs = made_up(other.m_letters);
    const auto seen = other.seen_anywhere();
    std::vector<LetterRange> found;
    LetterNames given_up; // by the other text, since their names there are larger
    auto next = theirs.rbegin();
    for (const auto& letters : mine | std::views::reverse) {
        for (; next != theirs.rend() && next->first.writer > letters.first.writer; ++next)
            given_up.add({next->first.anywhere(), next->end});
        const LetterRange anywhere{letters.first.anywhere(), letters.end};
        for (auto range : seen.within(anywhere).without(given_up.within(anywhere)).ranges()) {
            range.first.writer = letters.first.writer;
            found.push_back(range);
        }
    }
    return LetterNames(std::move(found));
}

std::optional<TextOp> SharedText::merge(const SharedText& others) {
    const auto before = *this;
    auto other = others;
    const auto mine = given_other_names(others), theirs = others.given_other_names(*this);
    if (!mine.empty())
        erase(mine);
    if (!theirs.empty())
        other.erase(theirs);
    auto change = take_in(other);
    if (!change) {
        *this = before;
        return change;
    }
    if (mine.empty() && (change->is_noop() || m_letters == other.m_letters))
        return change;
    keep_words_apart(before, others);
    return before.edit_to(*this);
}

void SharedText::add_all_of(const SharedText& other) {
    auto all = other;
    all.m_seen = all.m_letters;
    m_seen = m_letters;
    take_in(all);
}

TextOp SharedText::delete_as(const SharedText& other) {
    const auto before = *this;
    erase(other.m_seen.without(other.m_letters));
    keep_words_apart(before, other);
    return before.edit_to(*this).value_or(TextOp());
}

bool SharedText::is_known_to(const SharedText& other) const {
    const auto deleted = m_seen.without(m_letters);
    return m_seen.without(other.m_seen).empty() && other.m_letters.without(deleted) == other.m_letters;
}

void SharedText::erase(const LetterNames& letters) {
    SharedText rest;
    for (const auto& piece : pieces_of(m_parts, 0, letters, {}))
        if (piece.is != Letter::There) {
            rest.m_parts.push_back(piece.letters);
            rest.m_units += std::u16string_view(m_units).substr(piece.at, piece.letters.size());
        }
    m_parts = std::move(rest.m_parts);
    m_units = std::move(rest.m_units);
    m_letters = m_letters.without(letters);
    m_order = m_order.of(m_letters);
}

/// Somebody may delete the space between two words, or a whole line, while somebody else writes beside it.
/// Then the space returns. Words that two people began in the same place get lines of their own.
void SharedText::keep_words_apart(const SharedText& one, const SharedText& other) {
    // What stood between letters that are left of a text.
    struct Gap {
        LetterName left;
        bool is_empty = true;
        char16_t space = 0;
    };
    struct Gaps {
        std::map<LetterName, Gap> before;
        std::map<LetterName, char16_t> behind;
    };
    const auto gaps_of = [&](const SharedText& text) {
        Gaps gaps;
        Gap gap;
        for (const auto& piece : pieces_of(text.m_parts, 0, m_letters, {})) {
            if (piece.is == Letter::There) {
                gaps.behind[gap.left] = gap.space;
                gaps.before[piece.letters.first] = gap;
                gap = {.left = piece.letters.last()};
                continue;
            }
            gap.is_empty = false;
            for (const auto unit : std::u16string_view(text.m_units).substr(piece.at, piece.letters.size()))
                if (is_space(unit) && gap.space != '\n')
                    gap.space = unit;
        }
        gaps.behind[gap.left] = gap.space;
        return gaps;
    };
    const auto ones = gaps_of(one), others = gaps_of(other);
    const auto joined_by = [](const SharedText& text, const Gaps& gaps, LetterName left, LetterName right) {
        if (!text.m_letters.contains(left) || !text.m_letters.contains(right))
            return false;
        const auto gap = gaps.before.find(right);
        return gap == gaps.before.end() || (gap->second.is_empty && gap->second.left == left);
    };
    const auto space_beside = [](const Gaps& gaps, LetterName left, LetterName right) {
        const auto behind = gaps.behind.find(left);
        if (behind != gaps.behind.end() && behind->second != 0)
            return behind->second;
        const auto before = gaps.before.find(right);
        return before != gaps.before.end() ? before->second.space : char16_t(0);
    };

    // Whether a line ended between something and what stood in front of it, and now doesn't.
    const auto lost_break = [&](const SharedText& text, const Gaps& gaps, std::size_t index, std::size_t at) {
        const auto gap = gaps.before.find(m_parts[index].first);
        if (gap == gaps.before.end() || gap->second.space != '\n')
            return false;
        if (!text.m_letters.contains(m_parts[index - 1].last()))
            return true;
        const auto left = gap->second.left;
        for (int steps = 0; index > 0 && steps < most_steps; ++steps) {
            const auto& part = m_parts[--index];
            const bool is_end = part.first <= left && left <= part.last();
            const auto size = is_end ? part.last().count - left.count : part.size();
            if (std::u16string_view(m_units).substr(at - size, size).contains(u'\n'))
                return false;
            if (is_end)
                return true;
            at -= size;
        }
        return false;
    };

    auto at = m_units.size();
    for (auto index = m_parts.size(); index-- > 1;) {
        at -= m_parts[index].size();
        const auto before = m_units[at - 1], behind = m_units[at];
        if (before == '\n' || behind == '\n')
            continue;
        const auto left = m_parts[index - 1].last(), right = m_parts[index].first;
        if (joined_by(one, ones, left, right) || joined_by(other, others, left, right))
            continue;
        if (is_space(before) || is_space(behind)) {
            if (lost_break(one, ones, index, at) || lost_break(other, others, index, at))
                separate(at, u'\n');
            continue;
        }
        auto space = space_beside(ones, left, right);
        if (space == 0)
            space = space_beside(others, left, right);
        const bool one_has_left = one.m_letters.contains(left), one_has_right = one.m_letters.contains(right),
                   other_has_left = other.m_letters.contains(left),
                   other_has_right = other.m_letters.contains(right);
        const bool are_strangers =
            one_has_left ? !other_has_left && !one_has_right : !one_has_left && !other_has_right;
        if (space == 0 && are_strangers)
            space = '\n';
        if (space != 0)
            separate(at, space);
    }
}

/// Everybody who does this gives the space the same name, so that there is only one.
void SharedText::separate(std::size_t at, char16_t space, bool again) {
    const auto left = name_at(at - 1), right = name_at(at);
    std::uint64_t writer = space;
    for (const std::uint64_t part :
         {left.writer, std::uint64_t(left.count), right.writer, std::uint64_t(right.count)}) {
        writer = (writer ^ part) * 0x9E3779B97F4A7C15;
        writer ^= writer >> 32;
    }
    LetterName name{writer & ~LetterName::made_up, 1};
    if (again && m_seen.contains(name))
        name.count = m_seen.find(name)->end;
    if (!m_seen.contains(name)) // otherwise somebody has already deleted it again
        write(at, 0, {&space, 1}, name);
}

SharedText SharedText::towards(const SharedText& later, std::size_t most) const {
    const auto deleted = m_letters.without(later.m_letters), added = later.m_letters.without(m_letters);
    if (added.size() + deleted.ranges().size() <= most)
        return later;
    // Deletions go first; otherwise the text could temporarily exceed its maximum length.
    auto step = *this;
    if (deleted.ranges().size() >= most) {
        auto first = deleted.ranges();
        first.resize(most);
        step.erase(LetterNames(std::move(first)));
        return step;
    }
    step.erase(deleted);
    most -= deleted.ranges().size();

    std::vector<LetterRange> news;
    std::u16string units;
    for (const auto& piece : pieces_of(later.m_parts, 0, m_letters, {})) {
        if (piece.is == Letter::There || units.size() == most)
            continue;
        const auto count = std::min<std::size_t>(piece.letters.size(), most - units.size());
        news.push_back({piece.letters.first, piece.letters.first.count + static_cast<std::uint32_t>(count)});
        units += std::u16string_view(later.m_units).substr(piece.at, count);
    }
    auto end = units.rfind('\n') + 1;
    if (end == 0)
        end = static_cast<std::size_t>(std::ranges::find_if(units.rbegin(), units.rend(), is_space).base() -
                                       units.begin());
    if (end == 0)
        end = units.size() - (units.size() > 1 && U16_IS_LEAD(units.back()));
    for (auto left = units.size() - end; left > 0;) {
        const auto cut = std::min<std::size_t>(left, news.back().size());
        left -= cut;
        news.back().end -= static_cast<std::uint32_t>(cut);
        if (news.back().size() == 0)
            news.pop_back();
    }
    auto part = later;
    part.erase(added.without(LetterNames(std::move(news))));
    part.m_seen = part.m_letters;
    return step.take_in(part) ? step : later;
}

} // namespace velmo
