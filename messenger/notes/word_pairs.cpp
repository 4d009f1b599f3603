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
                auto& seen = m_seen[std::size_t{2} * word.number + *kind];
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

/// Where one side has a word.
struct Uses {
    Number standing = 0; ///< how often it is in the text, with or without a partner
    Number place = none; ///< the last place in the text where it has no partner
    Number deleted = 0;  ///< how often it was deleted and has no partner
};
std::vector<Uses> uses(std::span<const Word> words, const Numbers& partners, const Dictionary& dictionary) {
    std::vector<Uses> uses(dictionary.size());
    for (std::size_t i = 0; i < words.size(); ++i) {
        const auto& word = words[i];
        if (word.is_break() || word.state == Word::Elsewhere)
            continue;
        auto& use = uses[word.number];
        use.standing += word.stands();
        if (partners[i] == none && word.stands())
            use.place = Number(i);
        else if (partners[i] == none)
            ++use.deleted;
    }
    return uses;
}

Leftover leftover(const Uses& uses, std::span<const Word> words) {
    if (uses.place == none)
        return {.deleted = uses.deleted};
    const bool is_known = words[uses.place].state == Word::Known;
    return {.text = is_known ? Leftover::Known : Leftover::New, .deleted = uses.deleted};
}

/// For each word without a partner, whether the other side has everything that stands next to it elsewhere.
std::vector<bool> in_company(std::span<const Word> words, const Numbers& partners,
                             const std::vector<Uses>& others) {
    std::vector<bool> in_company(words.size());
    for (std::size_t begin = 0, end = 0; begin < words.size(); begin = end + 1) {
        bool is_there = true;
        for (end = begin; end < words.size() && partners[end] == none && !words[end].is_break(); ++end)
            is_there &= !words[end].stands() || others[words[end].number].place != none;
        for (auto i = begin; i < end; ++i)
            in_company[i] = is_there;
    }
    return in_company;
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
    // Those that only one side has deleted.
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

std::optional<Side> moved_one(const Leftover& first, const Leftover& second, bool in_company) {
    if (first.text != Leftover::No && second.text != Leftover::No) {
        const int known = (first.text == Leftover::Known) + (second.text == Leftover::Known);
        return known == 2 || (known == 1 && in_company) ? std::optional(Side::Second) : std::nullopt;
    }
    if (first.text == Leftover::Known && second.deleted > first.deleted)
        return Side::First;
    if (second.text == Leftover::Known && first.deleted > second.deleted)
        return Side::Second;
    return std::nullopt;
}

void find_moved(const Pairs& pairs, std::span<Word> first, std::span<Word> second,
                const Dictionary& dictionary) {
    auto here = uses(first, pairs.first, dictionary);
    const auto there = uses(second, pairs.second, dictionary);
    const auto company = in_company(second, pairs.second, here);
    const auto is_rare = [&](Number word) { return here[word].standing <= 1 && there[word].standing <= 1; };
    for (Number word = 0; word < dictionary.size(); ++word) {
        if (!is_rare(word))
            continue;
        const auto one = here[word].place, other = there[word].place;
        const auto moved = moved_one(leftover(here[word], first), leftover(there[word], second),
                                     other != none && company[other]);
        if (moved)
            (moved == Side::First ? first[one] : second[other]).state = Word::Elsewhere;
    }
    // If both have deleted a word in different places, it is remembered only once.
    for (std::size_t i = 0; i < second.size(); ++i) {
        auto& word = second[i];
        if (word.state == Word::Deleted && pairs.second[i] == none && is_rare(word.number) &&
            here[word.number].deleted > 0) {
            --here[word.number].deleted;
            word.state = Word::Elsewhere;
        }
    }
}

} // namespace velmo::notes
