#include "messenger/notes/merge.h"

#include "messenger/notes/words.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <span>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace velmo::notes {
namespace {

struct Word {
    std::u16string_view text; ///< with the blanks behind it
    enum State : std::uint8_t { New, Known, Deleted, Elsewhere } state = Known;
    std::u16string_view at_end{}; ///< the same where a line ends: with those that somebody left there
    bool is_blank = false;        ///< a line break with nothing in front of it

    bool stands() const { return state == New || state == Known; }
    bool is_break() const { return is_line_break(text); }
};

/// Deleted words stand where they stood, behind new ones that are written in their place.
std::vector<Word> read(const Version& version) {
    const auto& text = version.text;
    std::vector<std::pair<std::size_t, std::u16string_view>> deleted; // and where
    std::vector<std::pair<std::size_t, std::size_t>> fresh;           // from, to
    std::size_t at = 0;
    const auto& parts = version.known.parts();
    if (version.known.base_len() == text.size())
        for (std::size_t i = 0; i < parts.size(); ++i) {
            if (const auto* insert = std::get_if<Insert>(&parts[i])) {
                const auto* next = i + 1 < parts.size() ? std::get_if<Delete>(&parts[i + 1]) : nullptr;
                for (const auto word : words_of(insert->units))
                    deleted.emplace_back(at + (next ? next->count : 0), word);
            } else if (const auto* remove = std::get_if<Delete>(&parts[i])) {
                fresh.emplace_back(at, at + remove->count);
                at += remove->count;
            } else {
                at += std::get<Retain>(parts[i]).count;
            }
        }
    const auto standing = words_of(text);
    std::vector<Word> words;
    words.reserve(standing.size() + deleted.size());
    auto next_deleted = deleted.begin();
    auto next_fresh = fresh.begin();
    const auto add_deleted = [&](std::size_t end) {
        for (; next_deleted != deleted.end() && next_deleted->first <= end; ++next_deleted)
            words.push_back({next_deleted->second, Word::Deleted});
    };
    at = 0;
    for (const auto word : standing) {
        add_deleted(at);
        while (next_fresh != fresh.end() && next_fresh->second <= at)
            ++next_fresh;
        const bool is_new = next_fresh != fresh.end() && next_fresh->first <= at;
        words.push_back({word, is_new ? Word::New : Word::Known});
        at += word.size();
    }
    add_deleted(at);
    bool ends_line = true;
    for (auto& word : std::views::reverse(words))
        if (word.stands()) {
            word.at_end = ends_line ? word.text : bare(word.text);
            ends_line = word.is_break();
        }
    bool begins_line = true;
    for (auto& word : words)
        if (word.stands()) {
            word.is_blank = begins_line && word.is_break();
            begins_line = word.is_break();
        }
    return words;
}

/// Words that stood apart don't grow together.
bool need_blank(std::u16string_view before, std::u16string_view word) {
    return !before.empty() && !word.empty() && !is_line_break(before) && !is_line_break(word) &&
           space_behind(before).empty() && !stands_alone(before.back()) && !stands_alone(word.front());
}

Version write(const std::vector<Word>& words) {
    Version version;
    std::u16string_view last;
    bool ends_line = true;
    std::vector<bool> at_end(words.size());
    for (auto i = words.size(); i-- > 0;)
        if (words[i].stands())
            at_end[i] = std::exchange(ends_line, words[i].is_break());
    for (std::size_t i = 0; i < words.size(); ++i) {
        const auto state = words[i].state;
        const auto word = at_end[i] ? words[i].at_end : words[i].text;
        if (state == Word::Deleted) {
            version.known.insert(word);
            if (!is_line_break(word) && space_behind(word).empty())
                version.known.insert(u" ");
            continue;
        }
        const auto add = [&](std::u16string_view units) {
            version.text += units;
            state == Word::New ? version.known.remove(units.size()) : version.known.retain(units.size());
        };
        if (need_blank(last, word))
            add(u" ");
        add(word);
        last = word;
    }
    return version;
}

/// For each word of one side its partner on the other, and back.
struct Pairs {
    std::vector<std::size_t> first, second;

    void join(std::size_t one, std::size_t other) {
        first[one] = other;
        second[other] = one;
    }
    void part(std::size_t one) { second[std::exchange(first[one], none)] = none; }
};

/// A word as one side has it, by number: the same number for the same word.
class Numbering {
public:
    std::size_t of(std::u16string_view word, std::size_t place) {
        return m_numbers.try_emplace({word, place}, m_numbers.size()).first->second;
    }

private:
    struct Hash {
        std::size_t operator()(const std::pair<std::u16string_view, std::size_t>& key) const {
            return std::hash<std::u16string_view>()(key.first) * 31 + key.second;
        }
    };
    std::unordered_map<std::pair<std::u16string_view, std::size_t>, std::size_t, Hash> m_numbers;
};

/// People who write apart use the same words. Between two old words, new ones count as the same only when one
/// side has hardly anything else there: in few words nothing, but a long text stays the same with one more
/// word.
void forget_chance(Pairs& pairs, std::span<const Word> first, std::span<const Word> second) {
    const auto are_new = [&](std::size_t one) {
        return first[one].state == Word::New && second[pairs.first[one]].state == Word::New;
    };
    const auto count_new = [](std::span<const Word> words) {
        return std::ranges::count_if(
            words, [](const Word& word) { return word.state == Word::New && !word.is_break(); });
    };
    std::size_t from = 0, other_from = 0;
    for (std::size_t to = 0; to <= first.size(); ++to) {
        const bool at_end = to == first.size();
        if (!at_end && (pairs.first[to] == none || are_new(to)))
            continue;
        const auto other_to = at_end ? second.size() : pairs.first[to];
        std::ptrdiff_t same = 0;
        for (auto i = from; i < to; ++i)
            same += pairs.first[i] != none;
        if (same * 10 < 9 * std::min(count_new(first.subspan(from, to - from)),
                                     count_new(second.subspan(other_from, other_to - other_from))))
            for (auto i = from; i < to; ++i)
                if (pairs.first[i] != none)
                    pairs.part(i);
        from = to + 1;
        other_from = other_to + 1;
    }
}

/// Pairs up what has no partner yet, each with what `number` tells of a word and the place between those that
/// have one.
template <typename Number>
void pair_up(Pairs& pairs, std::span<const Word> first, std::span<const Word> second, Number number) {
    struct Rest {
        Numbers numbers, indexes;
    };
    Numbering numbering;
    const auto rest = [&](std::span<const Word> words, const std::vector<std::size_t>& partners) {
        Rest rest;
        std::size_t place = 0;
        for (std::size_t i = 0; i < words.size(); ++i) {
            if (partners[i] != none) {
                ++place;
            } else if (const auto kind = number(words[i])) {
                rest.numbers.push_back(numbering.of(bare(words[i].text), place * 2 + *kind));
                rest.indexes.push_back(i);
            }
        }
        return rest;
    };
    const auto one = rest(first, pairs.first), other = rest(second, pairs.second);
    const auto found = partners(one.numbers, other.numbers);
    for (std::size_t i = 0; i < found.size(); ++i)
        if (found[i] != none)
            pairs.join(one.indexes[i], other.indexes[found[i]]);
}

/// Somebody was in the middle of a word when others got it: one at each place.
void find_grown(Pairs& pairs, std::span<const Word> first, std::span<const Word> second) {
    using Places = std::map<std::size_t, std::map<std::u16string_view, std::size_t>>;
    const auto rest = [](std::span<const Word> words, const std::vector<std::size_t>& partners) {
        Places places;
        std::size_t place = 0;
        for (std::size_t i = 0; i < words.size(); ++i)
            if (partners[i] != none)
                ++place;
            else if (words[i].stands() && !words[i].is_break())
                places[place].try_emplace(bare(words[i].text), i);
        return places;
    };
    const auto ours = rest(first, pairs.first), theirs = rest(second, pairs.second);
    const auto find = [](const auto& parts, const auto& wholes, std::span<const Word> words) {
        for (const auto& [part, index] : parts)
            if (const auto whole = wholes.upper_bound(part); words[index].state == Word::Known &&
                                                             !part.empty() && whole != wholes.end() &&
                                                             whole->first.starts_with(part))
                return std::optional(std::pair(index, whole->second));
        return std::optional<std::pair<std::size_t, std::size_t>>();
    };
    for (const auto& [place, words] : ours) {
        const auto others = theirs.find(place);
        if (others == theirs.end())
            continue;
        if (const auto found = find(words, others->second, first))
            pairs.join(found->first, found->second);
        else if (const auto other = find(others->second, words, second))
            pairs.join(other->second, other->first);
    }
}

/// First the words that stand in both texts, then between these the words that both have deleted, the line
/// breaks, and what only one side has deleted.
Pairs pair_up(std::span<const Word> first, std::span<const Word> second) {
    using Kind = std::optional<std::size_t>;
    Pairs pairs{.first = std::vector(first.size(), none), .second = std::vector(second.size(), none)};
    const auto words = [&](bool standing) {
        pair_up(pairs, first, second, [standing](const Word& word) {
            return word.is_break() || word.stands() != standing ? Kind() : Kind(0);
        });
    };
    words(true);
    forget_chance(pairs, first, second);
    words(false);
    pair_up(pairs, first, second,
            [](const Word& word) { return word.is_break() ? Kind(word.stands()) : Kind(); });
    pair_up(pairs, first, second,
            [](const Word& word) { return word.state == Word::New ? Kind() : Kind(0); });
    find_grown(pairs, first, second);
    return pairs;
}

/// A word that is rare and stands elsewhere on the other side was moved there, or merged in another order.
void find_moved(Pairs& pairs, std::vector<Word>& first, std::vector<Word>& second) {
    struct Places {
        std::array<int, 2> standing{};                         ///< on either side, with a partner or not
        std::array<std::vector<Word*>, 2> stands{}, deleted{}; ///< without one
    };
    std::unordered_map<std::u16string_view, Places> places;
    const auto look = [&](std::vector<Word>& words, const std::vector<std::size_t>& partners,
                          std::size_t side) {
        for (std::size_t i = 0; i < words.size(); ++i) {
            auto& word = words[i];
            if (word.is_break() || word.state == Word::Elsewhere)
                continue;
            auto& place = places[bare(word.text)];
            place.standing[side] += word.stands();
            if (partners[i] == none)
                (word.stands() ? place.stands : place.deleted)[side].push_back(&word);
        }
    };
    look(first, pairs.first, 0);
    look(second, pairs.second, 1);
    for (auto& [text, place] : places) {
        if (place.standing[0] > 1 || place.standing[1] > 1)
            continue;
        const auto& [one, other] = place.stands;
        const auto& [deleted, also_deleted] = place.deleted;
        for (std::size_t i = 0; i < std::min(deleted.size(), also_deleted.size()); ++i)
            also_deleted[i]->state = Word::Elsewhere;
        if (!one.empty() && !other.empty()) {
            if (one.front()->state == Word::Known || other.front()->state == Word::Known)
                other.front()->state = Word::Elsewhere;
        } else if (!one.empty() && one.front()->state == Word::Known &&
                   also_deleted.size() > deleted.size()) {
            one.front()->state = Word::Elsewhere;
        } else if (!other.empty() && other.front()->state == Word::Known &&
                   deleted.size() > also_deleted.size()) {
            other.front()->state = Word::Elsewhere;
        }
    }
}

} // namespace

Version known_version(std::u16string text) {
    Version version{.text = std::move(text), .known = {}};
    version.known.retain(version.text.size());
    return version;
}

Version told(const Version& version) {
    auto words = read(version);
    for (auto& word : words)
        if (word.state == Word::New)
            word.state = Word::Known;
    return write(words);
}

namespace {

Version made_of(const Version& before, std::u16string_view text, bool deletes) {
    if (text == before.text)
        return before;
    const auto old = read(before);
    Words standing;
    standing.reserve(old.size());
    for (const auto& word : old)
        if (word.stands())
            standing.push_back(bare(word.text));
    const auto now = words_of(text);
    const auto kept = partners(standing, bare(now));
    std::vector<Word> words;
    words.reserve(old.size() + now.size());
    std::size_t next = 0, place = 0;
    const auto add_new = [&](std::size_t end) {
        for (; next < end; ++next)
            words.push_back({now[next], Word::New, now[next]});
    };
    // What is new stands in front of what was deleted there.
    std::vector<Word> deleted;
    const auto add_deleted = [&] {
        words.insert(words.end(), deleted.begin(), deleted.end());
        deleted.clear();
    };
    for (const auto& word : old) {
        if (!word.stands()) {
            deleted.push_back(word);
        } else if (const auto partner = kept[place++]; partner != none) {
            add_new(partner);
            add_deleted();
            words.push_back({now[next], Word::Known, now[next]});
            ++next;
        } else if (deletes) {
            deleted.push_back({word.text, Word::Deleted});
        }
    }
    add_new(now.size());
    add_deleted();
    return write(words);
}

} // namespace

Version changed(const Version& before, std::u16string_view text) { return made_of(before, text, true); }
Version found(const Version& before, std::u16string_view text) { return made_of(before, text, false); }

bool lacks_known(const Version& version, const Version& other) {
    Words here, there;
    for (const auto& word : read(version))
        if (word.stands())
            here.push_back(bare(word.text));
    for (const auto& word : read(other))
        if (word.state == Word::Known && !word.is_break())
            there.push_back(bare(word.text));
    const auto found = partners(there, here);
    return std::ranges::find(found, none) != found.end();
}

namespace {

bool shorter(std::u16string_view one, std::u16string_view other) { return one.size() < other.size(); }

/// Puts the words of two texts in a row.
class Merging {
public:
    Merging(const std::vector<Word>& first, const std::vector<Word>& second, const Pairs& pairs)
        : m_sides{Side(first), Side(second)} {
        m_words.reserve(first.size() + second.size());
        for (std::size_t i = 0; i < first.size(); ++i)
            if (const auto partner = pairs.first[i];
                partner != none && !first[i].is_break() && first[i].stands() && second[partner].stands()) {
                m_sides[0].same_line.try_emplace(m_sides[0].lines[i], m_sides[1].lines[partner]);
                m_sides[1].same_line.try_emplace(m_sides[1].lines[partner], m_sides[0].lines[i]);
            }
    }

    /// What stands between two words that both have. Whoever writes on in a line comes before new lines.
    void add_between(std::span<const Word> first, std::span<const Word> second) {
        const auto first_break = [](std::span<const Word> words) {
            return std::ranges::find_if(words,
                                        [](const Word& word) { return word.stands() && word.is_break(); }) -
                   words.begin();
        };
        const bool in_line = m_last && !m_last->is_break();
        const auto here = in_line ? std::size_t(first_break(first)) : first.size(),
                   there = in_line ? std::size_t(first_break(second)) : second.size();
        add_all(first.first(here), 0);
        add_all(second.first(there), 1);
        add_all(first.subspan(here), 0);
        add_all(second.subspan(there), 1);
    }
    void add_both(const Word& first, const Word& second) {
        if (first.stands() && second.stands())
            add({.text = std::max(first.text, second.text, shorter),
                 .state = first.state == Word::New ? second.state : first.state,
                 .at_end = std::max(first.at_end, second.at_end, shorter),
                 .is_blank = first.is_blank || second.is_blank},
                m_sides[0].next++, m_sides[1].next++);
        else {
            ++m_sides[0].next, ++m_sides[1].next;
            m_words.push_back({first.text, Word::Deleted});
        }
    }
    Version text() {
        const auto last = std::ranges::find_if(m_words.rbegin(), m_words.rend(), &Word::stands);
        if (last == m_words.rend())
            return write(m_words);
        const auto& [first, second] = m_sides;
        if (!last->is_break() && (first.ends_with_blank || second.ends_with_blank))
            last->at_end = std::max(last->at_end, last->text, shorter); // Somebody is about to write on.
        else if (last->is_break() && !first.ends_with_break && !second.ends_with_break)
            m_words.erase(std::next(last).base());
        return write(m_words);
    }

private:
    struct Side {
        explicit Side(const std::vector<Word>& words) {
            std::size_t line = 0;
            lines.reserve(words.size());
            for (const auto& word : words) {
                lines.push_back(line);
                line += word.stands() && word.is_break();
                if (word.stands()) {
                    ends_with_break = word.is_break();
                    ends_with_blank = !space_behind(word.at_end).empty();
                }
            }
        }
        std::vector<std::size_t> lines;                           ///< by word
        std::unordered_map<std::size_t, std::size_t> same_line{}; ///< on the other side
        bool ends_with_break = false, ends_with_blank = false;
        std::size_t next = 0;
        std::size_t line = none; ///< of the last word
    };

    void add_all(std::span<const Word> words, std::size_t side) {
        for (const auto& word : words) {
            const auto index = m_sides[side].next++;
            if (word.state == Word::Elsewhere)
                continue;
            if (word.stands())
                add(word, side == 0 ? index : none, side == 1 ? index : none);
            else
                m_words.push_back(word);
        }
    }
    /// Two words share a line only when they do so in one of the texts.
    void add(const Word& word, std::size_t first, std::size_t second) {
        std::array<std::size_t, 2> lines{none, none};
        for (const auto& [side, index] : {std::pair(0, first), std::pair(1, second)})
            if (index != none)
                lines[side] = m_sides[side].lines[index];
        if (word.is_break()) {
            if (!word.is_blank && (!m_last || m_last->is_break()))
                return; // The words in front of it stand elsewhere.
            m_sides[0].line = m_sides[1].line = none;
        } else {
            for (const std::size_t side : {0, 1})
                if (lines[side] == none)
                    if (const auto& same = m_sides[1 - side].same_line; same.contains(lines[1 - side]))
                        lines[side] = same.at(lines[1 - side]);
            const auto shares = [&](std::size_t side) {
                return lines[side] != none && lines[side] == m_sides[side].line;
            };
            if (m_last && !m_last->is_break() && !shares(0) && !shares(1))
                m_words.push_back({u"\n", Word::New, u"\n"});
            for (const std::size_t side : {0, 1})
                m_sides[side].line = lines[side];
        }
        m_words.push_back(word);
        m_last = word;
    }

    std::array<Side, 2> m_sides;
    std::vector<Word> m_words;
    std::optional<Word> m_last; ///< that stands
};

Version merge(std::vector<Word> first, std::vector<Word> second, Pairs pairs) {
    find_moved(pairs, first, second);
    Merging merging(first, second, pairs);
    std::size_t next = 0, from = 0;
    for (std::size_t to = 0; to <= second.size(); ++to) {
        const bool at_end = to == second.size();
        if (!at_end && pairs.second[to] == none)
            continue;
        const auto end = at_end ? first.size() : pairs.second[to];
        merging.add_between(std::span(first).subspan(next, end - next),
                            std::span(second).subspan(from, to - from));
        if (!at_end)
            merging.add_both(first[end], second[to]);
        next = end + 1;
        from = to + 1;
    }
    return merging.text();
}

} // namespace

Version merge(const Version& one, const Version& other) {
    auto first = read(one), second = read(other);
    auto pairs = pair_up(first, second);
    return merge(std::move(first), std::move(second), std::move(pairs));
}

Version without_deleted(const Version& one, const Version& other) {
    auto first = read(one), second = read(other);
    std::unordered_set<std::u16string_view> standing;
    for (const auto& word : second)
        if (word.stands())
            standing.insert(bare(word.text));
    std::erase_if(second, [&](const Word& word) { // It was only moved.
        return !word.stands() && !word.is_break() && standing.contains(bare(word.text));
    });
    auto pairs = pair_up(first, second);
    for (std::size_t i = 0; i < second.size(); ++i) {
        auto& word = second[i];
        if (!word.stands())
            continue;
        if (const auto partner = pairs.second[i]; partner == none)
            word.state = Word::Elsewhere;
        else // also where somebody has written on
            std::tie(word.text, word.at_end) = std::tie(first[partner].text, first[partner].at_end);
    }
    return merge(std::move(first), std::move(second), std::move(pairs));
}

bool has_new_words(std::u16string_view text, std::initializer_list<std::u16string_view> others) {
    std::unordered_set<std::u16string_view> known;
    for (const auto other : others)
        for (const auto word : words_of(other))
            known.insert(bare(word));
    return std::ranges::any_of(words_of(text), [&](auto word) { return !known.contains(bare(word)); });
}

bool write_the_same(const TextOp& one, const TextOp& other) {
    const auto written = [](const TextOp& op) {
        std::set<std::u16string_view> words;
        for (const auto& part : op.parts())
            if (const auto* insert = std::get_if<Insert>(&part))
                for (const auto word : words_of(insert->units))
                    if (!is_line_break(word))
                        words.insert(bare(word));
        words.erase(u"");
        return words;
    };
    const auto theirs = written(other);
    return std::ranges::any_of(written(one), [&](auto word) { return theirs.contains(word); });
}

TextOp diff(std::u16string_view before, std::u16string_view after) {
    if (before == after) {
        TextOp nothing;
        nothing.retain(before.size());
        return nothing;
    }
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
