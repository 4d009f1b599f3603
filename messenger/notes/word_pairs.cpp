#include "messenger/notes/word_pairs.h"

#include <algorithm>
#include <array>
#include <optional>
#include <tuple>

namespace velmo::notes {
namespace {

/// Undoes matches between new words that are probably a coincidence, because people who write separately use
/// the same words. They only count if nearly all new words in that place match.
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
                    pairs.part(Number(i));
        from = to + 1;
        other_from = other_to + 1;
    }
}

/// Looks at all words without a partner, and stops wherever two words are partners.
template <class Look, class Stop> void between_pairs(const Pairs& pairs, Look look, Stop stop) {
    std::array<std::size_t, 2> next{};
    while (true) {
        for (const std::size_t side : {0, 1})
            for (const auto& partners = side == 0 ? pairs.first : pairs.second;
                 next[side] < partners.size() && partners[next[side]] == none; ++next[side])
                look(side, Number(next[side]));
        stop();
        if (next[0]++ == pairs.first.size())
            return;
        ++next[1];
    }
}

/// Finds partners for words that have none yet, separately for each place between existing pairs. Only words
/// of the same kind match; words without a kind are left out.
class Pairing {
public:
    Pairing(std::span<const Word> first, std::span<const Word> second, const Dictionary& dictionary)
        : m_words{first, second}, m_seen(2 * dictionary.size()) {}

    template <class Kind> void pair_up(Pairs& pairs, Kind kind_of) {
        std::array<Numbers, 2> numbers, places;
        Number count = 0;
        ++m_place;
        between_pairs(
            pairs,
            [&](std::size_t side, Number place) {
                const auto& word = m_words[side][place];
                const std::optional<std::size_t> kind = kind_of(word);
                if (!kind)
                    return;
                auto& seen = m_seen[2 * word.number + *kind];
                if (seen.at != m_place)
                    seen = {.at = m_place, .number = count++};
                numbers[side].push_back(seen.number);
                places[side].push_back(place);
            },
            [&] { ++m_place; });
        const auto found = partners(numbers[0], numbers[1]);
        for (std::size_t i = 0; i < found.size(); ++i)
            if (found[i] != none)
                pairs.join(places[0][i], places[1][found[i]]);
    }

private:
    struct Seen {
        Number at = 0, number = 0;
    };
    std::array<std::span<const Word>, 2> m_words;
    std::vector<Seen> m_seen; ///< by word and kind
    Number m_place = 0;
};

/// Finds a word that somebody had only begun when others received it, at most one in each place.
void find_grown(Pairs& pairs, std::span<const Word> first, std::span<const Word> second) {
    struct Found {
        std::u16string_view text;
        Number place;
        bool operator<(const Found& other) const {
            return std::tie(text, place) < std::tie(other.text, other.place);
        }
    };
    std::array<std::vector<Found>, 2> words;
    std::vector<std::pair<Number, Number>> grown;
    /// The first word that was continued on the other side.
    const auto find = [&](std::size_t side) -> std::optional<std::pair<Number, Number>> {
        const auto& wholes = words[1 - side];
        for (const auto& [part, place] : words[side]) {
            const auto whole = std::ranges::upper_bound(wholes, part, {}, &Found::text);
            if ((side == 0 ? first : second)[place].state == Word::Known && whole != wholes.end() &&
                whole->text.starts_with(part))
                return std::pair(place, whole->place);
        }
        return std::nullopt;
    };
    between_pairs(
        pairs,
        [&](std::size_t side, Number place) {
            const auto& word = (side == 0 ? first : second)[place];
            const auto text = bare(word.text);
            if (word.stands() && !word.is_break() && !text.empty() && !stands_alone(text.front()))
                words[side].push_back({text, place});
        },
        [&] {
            if (!words[0].empty() && !words[1].empty()) {
                for (auto& side : words) {
                    std::ranges::sort(side, std::less());
                    const auto same = std::ranges::unique(side, {}, &Found::text);
                    side.erase(same.begin(), same.end());
                }
                if (const auto found = find(0))
                    grown.push_back(*found);
                else if (const auto other = find(1))
                    grown.emplace_back(other->second, other->first);
            }
            for (auto& side : words)
                side.clear();
        });
    for (const auto& [one, other] : grown)
        pairs.join(one, other);
}

} // namespace

Pairs pair_up(std::span<const Word> first, std::span<const Word> second, const Dictionary& dictionary) {
    using Kind = std::optional<std::size_t>;
    Pairs pairs{.first = Numbers(first.size(), none), .second = Numbers(second.size(), none)};
    Pairing pairing(first, second, dictionary);
    const auto words = [&](bool standing) {
        pairing.pair_up(pairs, [standing](const Word& word) {
            return word.is_break() || word.stands() != standing ? Kind() : Kind(0);
        });
    };
    words(true);
    forget_chance(pairs, first, second);
    words(false);
    pairing.pair_up(pairs, [](const Word& word) { return word.is_break() ? Kind(word.stands()) : Kind(); });
    pairing.pair_up(pairs, [](const Word& word) { return word.state == Word::New ? Kind() : Kind(0); });
    find_grown(pairs, first, second);
    return pairs;
}

void find_moved(const Pairs& pairs, std::span<Word> first, std::span<Word> second,
                const Dictionary& dictionary) {
    struct Places {
        Number standing = 0;  ///< how often the word is in the text, with or without a partner
        Number deleted = 0;   ///< how often without one
        Number stands = none; ///< the last place where it has no partner
    };
    std::vector<std::array<Places, 2>> words(dictionary.size());
    const auto look = [&](std::span<const Word> side, const Numbers& partners, std::size_t which) {
        for (std::size_t i = 0; i < side.size(); ++i) {
            const auto& word = side[i];
            if (word.is_break() || word.state == Word::Elsewhere)
                continue;
            auto& places = words[word.number][which];
            places.standing += word.stands();
            if (partners[i] == none && word.stands())
                places.stands = Number(i);
            else if (partners[i] == none)
                ++places.deleted;
        }
    };
    look(first, pairs.first, 0);
    look(second, pairs.second, 1);
    const auto is_rare = [](const std::array<Places, 2>& places) {
        return places[0].standing <= 1 && places[1].standing <= 1;
    };
    for (const auto& places : words) {
        const auto& [one, other] = places;
        if (!is_rare(places))
            continue;
        if (one.stands != none && other.stands != none) {
            if (first[one.stands].state == Word::Known || second[other.stands].state == Word::Known)
                second[other.stands].state = Word::Elsewhere;
        } else if (one.stands != none && first[one.stands].state == Word::Known &&
                   other.deleted > one.deleted) {
            first[one.stands].state = Word::Elsewhere;
        } else if (other.stands != none && second[other.stands].state == Word::Known &&
                   one.deleted > other.deleted) {
            second[other.stands].state = Word::Elsewhere;
        }
    }
    // If both have deleted a word in different places, it is remembered only once.
    for (std::size_t i = 0; i < second.size(); ++i)
        if (auto& places = words[second[i].number]; second[i].state == Word::Deleted &&
                                                    pairs.second[i] == none && is_rare(places) &&
                                                    places[0].deleted > 0) {
            --places[0].deleted;
            second[i].state = Word::Elsewhere;
        }
}

} // namespace velmo::notes
