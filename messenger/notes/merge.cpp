#include "messenger/notes/merge.h"

#include "messenger/notes/word_pairs.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <set>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

namespace velmo::notes {
namespace {

/// Words beyond this take too long to compare: about as many as two notes of the greatest length have where
/// each character is a word, and several times as many as in any other script.
constexpr std::size_t most_words = 150'000;

Grain grain_for(std::size_t words) { return words > most_words ? Grain::Lines : Grain::Words; }

std::size_t count_all(const Version& version) { return count_words(version.text) + count_deleted(version); }

/// A part of a version's text, or of what was deleted from it.
struct Piece {
    std::u16string_view text;
    Word::State state;
};

/// Deleted words stand where they stood. If new ones were written in their place, they stand behind the first
/// line of these, because somebody else may have written on in that line.
std::vector<Piece> pieces_of(const Version& version) {
    std::u16string_view rest = version.text;
    if (version.known.base_len() != rest.size())
        return {{rest, Word::Known}};
    std::vector<Piece> pieces;
    std::u16string_view deleted;
    const auto add = [&](std::size_t length, Word::State state) {
        pieces.push_back({rest.substr(0, length), state});
        rest.remove_prefix(length);
    };
    const auto add_deleted = [&] { pieces.push_back({std::exchange(deleted, {}), Word::Deleted}); };
    for (const auto& part : version.known.parts()) {
        if (const auto* insert = std::get_if<Insert>(&part)) {
            deleted = insert->units;
        } else if (const auto* kept = std::get_if<Retain>(&part)) {
            add_deleted();
            add(kept->count, Word::Known);
        } else {
            const auto count = std::get<Delete>(part).count;
            const auto line = deleted.empty() ? count : std::min(rest.find(u'\n'), count);
            add(line, Word::New);
            add_deleted();
            add(count - line, Word::New);
        }
    }
    add_deleted();
    return pieces;
}

std::vector<Word> read(const Version& version, Dictionary& dictionary) {
    const std::u16string_view text = version.text;
    std::vector<Word> words;
    words.reserve(count_words(text, dictionary.grain) + version.known.parts().size());
    std::size_t at = 0;
    auto last = none; // in its line
    bool begins_line = true;
    const auto end_line = [&] {
        if (last != none)
            words[last].length_at_end = Number(words[last].text.size());
        last = none;
    };
    const auto add_until = [&](std::size_t end, Word::State state) {
        while (at < end) {
            Word word{.text = first_word(text.substr(at), dictionary.grain), .number = 0, .state = state};
            const bool is_break = word.is_break();
            word.number = dictionary[word.text];
            word.length_at_end = Number(bare(word.text).size());
            word.is_blank = begins_line && is_break;
            if (is_break)
                end_line();
            else
                last = Number(words.size());
            begins_line = is_break;
            at += word.text.size();
            words.push_back(word);
        }
    };
    std::size_t reached = 0;
    for (const auto& piece : pieces_of(version)) {
        if (piece.state != Word::Deleted)
            add_until(reached += piece.text.size(), piece.state);
        else
            for (const auto word : words_of(piece.text, dictionary.grain))
                words.push_back({.text = word, .number = dictionary[word], .state = Word::Deleted});
    }
    end_line();
    return words;
}

/// Words that stood apart don't grow together.
bool need_blank(std::u16string_view before, std::u16string_view word) {
    return !before.empty() && !word.empty() && !is_line_break(before) && !is_line_break(word) &&
           space_behind(before).empty() && !stands_alone(before.back()) && !stands_alone(word.front());
}

/// A word that ends as it does wherever it stands.
Word as_written(std::u16string_view text, Word::State state) {
    return {.text = text, .number = none, .length_at_end = Number(text.size()), .state = state};
}

/// Makes a version of words. Which blanks stand behind one depends on whether its line ends there, so each
/// waits for the next.
class Writer {
public:
    void add(const Word& word) {
        if (word.stands()) {
            write_last(word.is_break());
            m_last = word;
            return;
        }
        m_deleted += word.text;
        if (!word.is_break() && space_behind(word.text).empty())
            m_deleted += u' ';
    }
    /// The last word that stands, which can still be changed.
    std::optional<Word>& last() { return m_last; }
    Version finish() {
        write_last(true);
        return std::move(m_version);
    }

private:
    void write_last(bool ends_line) {
        if (m_last) {
            const auto text = ends_line ? m_last->at_end() : m_last->text;
            if (need_blank(m_before, text))
                write(u" ");
            write(text);
            m_before = text;
        }
        m_version.known.insert(m_deleted);
        m_deleted.clear();
    }
    void write(std::u16string_view units) {
        m_version.text += units;
        if (m_last->state == Word::New)
            m_version.known.remove(units.size());
        else
            m_version.known.retain(units.size());
    }

    Version m_version;
    std::optional<Word> m_last;
    std::u16string m_deleted; ///< behind it
    std::u16string_view m_before;
};

} // namespace

Version known_version(std::u16string text) {
    Version version{.text = std::move(text), .known = {}};
    version.known.retain(version.text.size());
    return version;
}

Version told(const Version& version) {
    Version now{.text = version.text, .known = {}};
    for (const auto& piece : pieces_of(version))
        if (piece.state == Word::Deleted)
            now.known.insert(piece.text);
        else
            now.known.retain(piece.text.size());
    return now;
}

std::size_t count_deleted(const Version& version) {
    std::size_t count = 0;
    for (const auto& part : version.known.parts())
        if (const auto* deleted = std::get_if<Insert>(&part))
            count += 5 + count_words(deleted->units);
    return count;
}

namespace {

Version made_of(const Version& before, std::u16string_view text, bool deletes) {
    if (text == before.text)
        return before;
    Dictionary dictionary(grain_for(count_all(before) + count_words(text)));
    const auto old = read(before, dictionary);
    Numbers standing;
    standing.reserve(old.size());
    for (const auto& word : old)
        if (word.stands())
            standing.push_back(word.number);
    const auto now = words_of(text, dictionary.grain);
    const auto kept = partners(standing, dictionary[now]);
    Writer writer;
    std::size_t next = 0, place = 0;
    const auto add_new = [&](std::size_t end) {
        for (; next < end; ++next)
            writer.add(as_written(now[next], Word::New));
    };
    // What is new stands in front of what was deleted there.
    std::vector<Word> deleted;
    const auto add_deleted = [&] {
        std::ranges::for_each(deleted, [&](const Word& word) { writer.add(word); });
        deleted.clear();
    };
    for (const auto& word : old) {
        if (!word.stands()) {
            deleted.push_back(word);
        } else if (const auto partner = kept[place++]; partner != none) {
            add_new(partner);
            add_deleted();
            writer.add(as_written(now[next++], Word::Known));
        } else if (deletes) {
            deleted.push_back(as_written(word.text, Word::Deleted));
        }
    }
    add_new(now.size());
    add_deleted();
    return writer.finish();
}

} // namespace

Version changed(const Version& before, std::u16string_view text) { return made_of(before, text, true); }
Version found(const Version& before, std::u16string_view text) { return made_of(before, text, false); }

bool lacks_known(const Version& version, const Version& other) {
    Dictionary dictionary(grain_for(count_all(version) + count_all(other)));
    Numbers here, there;
    for (const auto& word : read(version, dictionary))
        if (word.stands())
            here.push_back(word.number);
    for (const auto& word : read(other, dictionary))
        if (word.state == Word::Known && !word.is_break())
            there.push_back(word.number);
    const auto found = partners(there, here);
    return std::ranges::find(found, none) != found.end();
}

namespace {

/// Puts the words of two texts in a row.
class Merging {
public:
    Merging(const std::vector<Word>& first, const std::vector<Word>& second, const Pairs& pairs)
        : m_sides{Side(first), Side(second)} {
        for (std::size_t i = 0; i < first.size(); ++i)
            if (const auto partner = pairs.first[i];
                partner != none && !first[i].is_break() && first[i].stands() && second[partner].stands()) {
                const auto one = m_sides[0].lines[i], other = m_sides[1].lines[partner];
                for (const auto& [same, line] : {std::pair(&m_sides[0].same_line[one], other),
                                                 std::pair(&m_sides[1].same_line[other], one)})
                    if (*same == none)
                        *same = line;
            }
    }

    /// What stands between two words that both have. Whoever writes on in a line comes before new lines.
    void add_between(std::span<const Word> first, std::span<const Word> second) {
        const auto first_break = [](std::span<const Word> words) {
            return std::ranges::find_if(words,
                                        [](const Word& word) { return word.stands() && word.is_break(); }) -
                   words.begin();
        };
        const bool in_line = is_in_line();
        const auto here = in_line ? std::size_t(first_break(first)) : first.size(),
                   there = in_line ? std::size_t(first_break(second)) : second.size();
        add_all(first.first(here), 0);
        add_all(second.first(there), 1);
        add_all(first.subspan(here), 0);
        add_all(second.subspan(there), 1);
    }
    void add_both(const Word& first, const Word& second) {
        const auto place = m_sides[0].next++, other_place = m_sides[1].next++;
        if (!first.stands() || !second.stands())
            return m_writer.add(as_written(first.text, Word::Deleted));
        // One may have more blanks behind it, or have been written on.
        const auto lengths = [](const Word& word) {
            return std::pair(bare(word.text).size(), word.text.size());
        };
        auto word = lengths(first) < lengths(second) ? second : first;
        if (first.number == second.number)
            word.length_at_end = std::max(first.length_at_end, second.length_at_end);
        word.state = first.state == Word::New ? second.state : first.state;
        word.is_blank = first.is_blank || second.is_blank;
        add(word, place, other_place);
    }
    Version text() {
        const auto& [first, second] = m_sides;
        auto& last = m_writer.last();
        if (last && !last->is_break() && (first.ends_with_blank || second.ends_with_blank))
            last->length_at_end = Number(last->text.size()); // Somebody is about to write on.
        else if (last && last->is_break() && !first.ends_with_break && !second.ends_with_break)
            last.reset();
        return m_writer.finish();
    }

private:
    struct Side {
        explicit Side(const std::vector<Word>& words) {
            Number line = 0;
            lines.reserve(words.size());
            for (const auto& word : words) {
                lines.push_back(line);
                line += word.stands() && word.is_break();
                if (word.stands()) {
                    ends_with_break = word.is_break();
                    ends_with_blank = !space_behind(word.at_end()).empty();
                }
            }
            same_line.resize(line + 1, none);
        }
        Numbers lines;       ///< by word
        Numbers same_line{}; ///< on the other side, by line
        bool ends_with_break = false, ends_with_blank = false;
        Number next = 0;
        Number line = none; ///< of the last word
    };

    bool is_in_line() { return m_writer.last() && !m_writer.last()->is_break(); }
    void add_all(std::span<const Word> words, std::size_t side) {
        for (const auto& word : words) {
            const auto index = m_sides[side].next++;
            if (word.state == Word::Elsewhere)
                continue;
            if (word.stands())
                add(word, side == 0 ? index : none, side == 1 ? index : none);
            else
                m_writer.add(word);
        }
    }
    /// Two words share a line only when they do so in one of the texts.
    void add(const Word& word, Number first, Number second) {
        std::array lines{none, none};
        for (const auto& [side, index] : {std::pair(0, first), std::pair(1, second)})
            if (index != none)
                lines[side] = m_sides[side].lines[index];
        if (word.is_break()) {
            if (!word.is_blank && !is_in_line())
                return; // The words in front of it stand elsewhere.
            m_sides[0].line = m_sides[1].line = none;
        } else {
            for (const std::size_t side : {0, 1})
                if (lines[side] == none)
                    lines[side] = m_sides[1 - side].same_line[lines[1 - side]];
            const auto shares = [&](std::size_t side) {
                return lines[side] != none && lines[side] == m_sides[side].line;
            };
            if (is_in_line() && !shares(0) && !shares(1))
                m_writer.add(as_written(u"\n", Word::New));
            for (const std::size_t side : {0, 1})
                m_sides[side].line = lines[side];
        }
        m_writer.add(word);
    }

    std::array<Side, 2> m_sides;
    Writer m_writer;
};

Version merge(std::vector<Word>& first, std::vector<Word>& second, const Pairs& pairs,
              const Dictionary& dictionary) {
    find_moved(pairs, first, second, dictionary);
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
    Dictionary dictionary(grain_for(count_all(one) + count_all(other)));
    auto first = read(one, dictionary), second = read(other, dictionary);
    return merge(first, second, pair_up(first, second, dictionary), dictionary);
}

Version without_deleted(const Version& one, const Version& other) {
    Dictionary dictionary(grain_for(count_all(one) + count_all(other)));
    auto first = read(one, dictionary), second = read(other, dictionary);
    std::vector<int> here(dictionary.size()), there(dictionary.size()); // how often each word stands
    for (const auto& word : first)
        here[word.number] += word.stands();
    for (const auto& word : second)
        there[word.number] += word.stands();
    std::erase_if(second, [&](const Word& word) { // It was only moved.
        return !word.stands() && !word.is_break() && there[word.number] > 0 &&
               there[word.number] >= here[word.number];
    });
    const auto pairs = pair_up(first, second, dictionary);
    for (std::size_t i = 0; i < second.size(); ++i) {
        auto& word = second[i];
        if (!word.stands())
            continue;
        if (const auto partner = pairs.second[i]; partner == none)
            word.state = Word::Elsewhere;
        else // also where somebody has written on
            std::tie(word.text, word.length_at_end) =
                std::tie(first[partner].text, first[partner].length_at_end);
    }
    return merge(first, second, pairs, dictionary);
}

bool has_new_words(std::u16string_view text, std::initializer_list<std::u16string_view> others) {
    Dictionary dictionary;
    for (const auto other : others)
        std::ignore = dictionary[words_of(other)];
    const auto known = dictionary.size();
    std::ignore = dictionary[words_of(text)];
    return dictionary.size() > known;
}

bool write_the_same(const TextOp& one, const TextOp& other) {
    Dictionary dictionary;
    const auto written = [&](const TextOp& op) {
        std::set<Number> words;
        for (const auto& part : op.parts())
            if (const auto* insert = std::get_if<Insert>(&part))
                for (const auto word : words_of(insert->units))
                    if (!bare(word).empty() && !is_line_break(word))
                        words.insert(dictionary[word]);
        return words;
    };
    const auto theirs = written(other);
    return std::ranges::any_of(written(one), [&](Number word) { return theirs.contains(word); });
}

TextOp diff(std::u16string_view before, std::u16string_view after) {
    // Most of a long text stays the same: only lines with a change are read by the word.
    auto [start, end] = textop::common_ends(before, after);
    while (start > 0 && before[start - 1] != u'\n')
        --start;
    const auto tail = before.substr(before.size() - end).find(u'\n');
    end = tail == before.npos ? 0 : end - tail;
    before = before.substr(start, before.size() - start - end);
    after = after.substr(start, after.size() - start - end);
    Dictionary dictionary(grain_for(count_words(before) + count_words(after)));
    const auto from = words_of(before, dictionary.grain), to = words_of(after, dictionary.grain);
    const auto rows = dictionary[from], columns = dictionary[to];
    const auto kept = partners(rows, columns);
    TextOp op;
    op.retain(start);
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
    op.retain(end);
    return op;
}

} // namespace velmo::notes
