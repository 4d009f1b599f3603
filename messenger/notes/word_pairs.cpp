#include "messenger/notes/word_pairs.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>

namespace velmo::notes {
namespace {

/// People who write separately use the same words. So a new word is only the same as one on the other side if
/// everything that was written next to it is there, too. This undoes the other matches.
void forget_chance(std::span<const Word> words, Numbers& partners, Numbers& others) {
    const auto is_new = [](const Word& word) { return word.state == Word::New && !word.is_break(); };
    for (std::size_t begin = 0, end = 0; begin < words.size(); begin = end + 1) {
        bool is_there = true;
        for (end = begin; end < words.size() && is_new(words[end]); ++end)
            is_there &= partners[end] != none;
        for (auto i = begin; i < end && !is_there; ++i)
            if (partners[i] != none)
                others[std::exchange(partners[i], none)] = none;
    }
}

/// New line breaks are only the same between the same words. Otherwise, lines that were written separately
/// would alternate, and lose the blank lines between them.
void forget_chance_breaks(std::span<const Word> first, std::span<const Word> second, Pairs& pairs) {
    const auto next_to = [](std::span<const Word> words, Number place, int step) {
        do
            place += Number(step);
        while (place < words.size() && !words[place].stands());
        return place < words.size() ? place : none;
    };
    for (auto i = Number(first.size()); i-- > 0;) {
        const auto partner = pairs.first[i];
        if (partner == none || !first[i].is_break() || !first[i].stands() ||
            (first[i].state != Word::New && second[partner].state != Word::New))
            continue;
        const auto is_same = [&](int step) {
            const auto here = next_to(first, i, step), there = next_to(second, partner, step);
            return (here == none ? none : pairs.first[here]) == there;
        };
        if (!is_same(-1) || !is_same(1))
            pairs.second[std::exchange(pairs.first[i], none)] = none;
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
    /// Those that only one side has deleted.
    const auto known = [&](bool breaks) {
        pairing.pair_up(pairs, [breaks](const Word& word) {
            return word.is_break() == breaks && word.state != Word::New ? Kind(0) : Kind();
        });
    };
    words(true);
    forget_chance(first, pairs.first, pairs.second);
    forget_chance(second, pairs.second, pairs.first);
    words(false);
    known(false);
    pairing.pair_up(pairs, [](const Word& word) { return word.is_break() ? Kind(word.stands()) : Kind(); });
    forget_chance_breaks(first, second, pairs);
    known(true);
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
    // Whether everything that stands next to a word is elsewhere, too. Otherwise, it may be there by chance.
    std::vector<bool> in_company(second.size());
    for (std::size_t begin = 0, end = 0; begin < second.size(); begin = end + 1) {
        bool is_there = true;
        for (end = begin; end < second.size() && pairs.second[end] == none && !second[end].is_break(); ++end)
            is_there &= !second[end].stands() || words[second[end].number][0].stands != none;
        for (auto i = begin; i < end; ++i)
            in_company[i] = is_there;
    }
    const auto is_rare = [](const std::array<Places, 2>& places) {
        return places[0].standing <= 1 && places[1].standing <= 1;
    };
    for (const auto& places : words) {
        const auto& [one, other] = places;
        if (!is_rare(places))
            continue;
        if (one.stands != none && other.stands != none) {
            const bool here = first[one.stands].state == Word::Known,
                       there = second[other.stands].state == Word::Known;
            if ((here && there) || ((here || there) && in_company[other.stands]))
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
