#include "messenger/notes/unnamed_text.h"

#include "messenger/notes/copied_words.h"

#include <algorithm>
#include <ranges>

namespace velmo::notes {
namespace {

/// Nobody changes a text in more places before they send it. Then the copy isn't searched for its new words,
/// but added as a whole.
constexpr std::size_t most_additions = 1000;

std::vector<LetterName> names_of(const SharedText& text, std::span<const Word> words) {
    std::vector<std::size_t> places;
    places.reserve(words.size());
    for (const auto& word : words)
        places.push_back(word.at);
    return text.names_at(places);
}

/// The name of a copy's letter. A line break in front of the text may need one, too.
LetterName name_in_copy(std::uint64_t writer, std::size_t at) {
    return {writer, static_cast<std::uint32_t>(at + 2)};
}

} // namespace

namespace {

/// Erases words with the blanks that were written together with them: another one would be missing elsewhere.
void erase_words(SharedText& text, std::span<const Word> words, const std::vector<bool>& are_gone) {
    std::vector<std::size_t> places;
    for (const auto& word : words)
        places.push_back(word.at - (word.at > 0));
    const auto names = names_of(text, words), names_before = text.names_at(places);
    std::vector<bool> stays(text.units().size(), true);
    const auto remove = [&](std::size_t from, std::size_t to) {
        std::fill(stays.begin() + static_cast<std::ptrdiff_t>(from),
                  stays.begin() + static_cast<std::ptrdiff_t>(to), false);
    };
    for (std::size_t begin = 0, end = 0; begin < words.size(); begin = end) {
        end = end_of_line(words, begin);
        const auto is_gone = [&](std::size_t i) { return are_gone[i]; };
        if (std::ranges::all_of(std::views::iota(begin, end), is_gone)) {
            const auto next = text.units().find(u'\n', words[begin].at);
            remove(words[begin].at, next == std::u16string::npos ? text.units().size() : next + 1);
            continue;
        }
        for (const auto i : std::views::iota(begin, end) | std::views::filter(is_gone)) {
            const bool with_blank_before =
                i > begin && (i + 1 == end || names_before[i].writer == names[i].writer);
            remove(with_blank_before ? words[i - 1].end() : words[i].at,
                   with_blank_before ? words[i].end() : words[i + 1].at);
        }
    }
    TextOp op;
    for (const bool is_kept : stays)
        is_kept ? op.retain(1) : op.remove(1);
    text.erase(text.deleted_by(op));
}

} // namespace

void drop_twins(SharedText& mine, SharedText& theirs) {
    if (!mine.has_made_up_for(theirs) && !theirs.has_made_up_for(mine))
        return;
    const auto here = words_of(mine.units()), there = words_of(theirs.units());
    const auto names_here = names_of(mine, here), names_there = names_of(theirs, there);
    const auto same = same_words(there, here, Moved::Lines);
    const auto known_here = mine.seen_anywhere(), known_there = theirs.seen_anywhere();
    std::vector<bool> drop_here(here.size()), drop_there(there.size());
    for (std::size_t i = 0; i < there.size(); ++i) {
        if (same[i] == no_word)
            continue;
        const auto one = names_here[same[i]], other = names_there[i];
        // merge() knows what to do with letters that both have seen.
        if (one.anywhere() == other.anywhere() || known_here.contains(other.anywhere()) ||
            known_there.contains(one.anywhere()))
            continue;
        if (one.is_made_up() && (!other.is_made_up() || other < one))
            drop_here[same[i]] = true;
        else if (other.is_made_up())
            drop_there[i] = true;
    }
    erase_words(mine, here, drop_here);
    erase_words(theirs, there, drop_there);
}

bool reads_like(std::u16string_view one, std::u16string_view other) {
    return std::ranges::equal(words_of(one), words_of(other), {}, &Word::text, &Word::text);
}

namespace {

/// Words that were deleted, in their lines.
struct DeletedWords {
    std::vector<Word> words{};
    std::vector<std::size_t> indexes{}; ///< in the text that they are from
    std::vector<bool> are_deleted{};    ///< the others only stand beside them

    void add_from(const SharedText& text, std::span<const Word> all, const LetterNames& deleted) {
        const auto names = names_of(text, all);
        const auto is_deleted = [&](std::size_t i) { return deleted.contains(names[i]); };
        const auto first_line = words.empty() ? 0 : words.back().line + 1;
        for (std::size_t begin = 0, end = 0; begin < all.size(); begin = end) {
            end = end_of_line(all, begin);
            if (std::ranges::none_of(std::views::iota(begin, end), is_deleted))
                continue;
            for (auto i = begin; i < end; ++i) {
                words.push_back({all[i].text, all[i].at, first_line + all[i].line});
                indexes.push_back(i);
                are_deleted.push_back(is_deleted(i));
            }
        }
    }
};

/// What the user has deleted of the texts that others were told.
DeletedWords deleted_since(const SharedText& mine, const ToldTexts& told) {
    DeletedWords words;
    LetterNames done;
    for (const auto& text : told | std::views::reverse) {
        if (!text)
            continue;
        const auto missing = text->letters().without(mine.letters()).without(done);
        const auto deleted = missing.without(missing.without(mine.seen()));
        if (!deleted.empty())
            words.add_from(*text, words_of(text->units()), deleted);
        done = done.with(deleted);
    }
    return words;
}

/// What somebody did to a text, word by word.
struct Changes {
    std::vector<std::size_t> here; ///< for each word of the copy, the one in the user's text
    std::vector<bool> are_new;     ///< words of the copy that the user's text lacks
    std::vector<bool> are_gone;    ///< words of the user's text that the copy's writer has deleted
};
/// A word that is still in the copy can't be one that its writer has deleted. So those are looked for first.
Changes changes_of(const KnownWords& known, std::size_t copied, std::span<const Word> words,
                   const DeletedWords& deleted) {
    Changes changes{.here = std::vector(copied, no_word),
                    .are_new = std::vector(copied, true),
                    .are_gone = std::vector(words.size(), false)};
    const auto kept = known.kept();
    const auto same_as_kept = same_words(kept.words, words, Moved::Words);
    std::vector<bool> are_kept(words.size());
    for (std::size_t i = 0; i < kept.words.size(); ++i)
        if (same_as_kept[i] != no_word) {
            changes.here[kept.in_copy[i]] = same_as_kept[i];
            are_kept[same_as_kept[i]] = true;
        }
    const auto same = same_words(known.words, words, Moved::Words),
               same_deleted = same_words(known.words, deleted.words, Moved::Words);
    for (std::size_t i = 0; i < known.words.size(); ++i) {
        const auto in_copy = known.in_copy[i];
        if (in_copy == no_word) {
            if (same[i] != no_word && !are_kept[same[i]])
                changes.are_gone[same[i]] = true;
        } else {
            const bool was_deleted_here = same_deleted[i] != no_word && deleted.are_deleted[same_deleted[i]];
            changes.are_new[in_copy] = changes.here[in_copy] == no_word && !was_deleted_here;
        }
    }
    return changes;
}

/// Whether the last line has no line break, but will need one if others follow it.
bool needs_last_break(std::u16string_view text, std::span<const Word> words,
                      const std::vector<bool>& are_gone) {
    if (text.empty() || text.ends_with(u'\n'))
        return false;
    for (auto i = words.size(); i > 0 && words[i - 1].line == words.back().line; --i)
        if (!are_gone[i - 1])
            return true;
    return false;
}

/// Writes what is new in a copy, and ends the last line in front of others.
void write(SharedText& mine, std::vector<Addition> added, std::u16string_view copy, std::uint64_t writer,
           bool needs_last_break) {
    const auto length = mine.units().size();
    const auto is_last_line = [&](const Addition& next) { return next.ends_line && next.at == length; };
    if (needs_last_break && std::ranges::any_of(added, is_last_line)) {
        mine.end_last_line();
        for (auto& next : added)
            if (is_last_line(next))
                next.at = mine.units().size();
        std::ranges::sort(added, {}, &Addition::order);
    }
    for (const auto& next : added | std::views::reverse) {
        std::u16string units(copy.substr(next.begin, next.end - next.begin));
        if (next.ends_line)
            units += u'\n';
        mine.insert(next.at, units, name_in_copy(writer, next.begin));
    }
}

/// The names of a copy's words that the user's text has already, or doesn't need. Nobody else may bring them.
LetterNames unused_names(std::uint64_t writer, std::size_t length, std::span<const Word> copied,
                         const Changes& changes, std::span<const LetterName> names_here) {
    LetterNames unused;
    for (std::size_t i = 0; i < copied.size(); ++i) {
        const auto here = changes.here[i];
        // Of several made-up names, everybody keeps the smallest.
        const bool may_come =
            here != no_word && names_here[here].is_made_up() && names_here[here].writer > writer;
        if (changes.are_new[i] || may_come)
            continue;
        const auto first = i == 0 ? LetterName{writer, 1} : name_in_copy(writer, copied[i].at);
        const auto end = i + 1 == copied.size() ? length + 1 : copied[i + 1].at;
        unused.add({first, name_in_copy(writer, end).count});
    }
    return unused;
}

} // namespace

void take_unnamed(SharedText& mine, const ToldTexts& told, std::u16string_view theirs,
                  const std::optional<TextOp>& known, std::uint64_t writer) {
    const auto text = mine.units();
    const auto words = words_of(text), copied = words_of(theirs);
    const auto names = names_of(mine, words);
    TextOp nothing;
    nothing.retain(theirs.size());
    auto changes = changes_of(
        known_words(theirs, copied, known && known->base_len() == theirs.size() ? *known : nothing),
        copied.size(), words, deleted_since(mine, told));

    LetterNames was_told;
    for (const auto& one : told)
        if (one)
            was_told = was_told.with(one->letters());
    for (std::size_t i = 0; i < words.size(); ++i) // Nobody can delete what they haven't heard of.
        changes.are_gone[i] = changes.are_gone[i] && was_told.contains(names[i]);
    const auto seen = mine.seen_anywhere();
    for (std::size_t i = 0; i < copied.size(); ++i) // Somebody else may have brought this copy's words.
        changes.are_new[i] = changes.are_new[i] && !seen.contains(name_in_copy(writer, copied[i].at));

    const auto deleted = mine.deleted_by(without_words(text, words, changes.are_gone));
    auto added = additions(text, words, theirs, copied, changes.here, changes.are_new);
    if (added.size() > most_additions)
        added = {{text.size(), 0, theirs.size(), true}};
    write(mine, std::move(added), theirs, writer, needs_last_break(text, words, changes.are_gone));
    mine.erase(deleted);
    mine.refuse(unused_names(writer, theirs.size(), copied, changes, names));
    if (!text.ends_with(u'\n') && mine.units().ends_with(u'\n')) {
        const auto last = mine.name_at(mine.units().size() - 1);
        mine.erase(LetterNames({{last, last.count + 1}}));
    }
}

std::optional<TextOp> edit_to_known(const SharedText& text, const ToldTexts& told) {
    SharedText known;
    for (const auto& one : told)
        if (one)
            known.add_all_of(*one);
    // What was deleted in one place may stand in another one, or have got other names. Then others know it.
    const auto words = words_of(known.units()), words_here = words_of(text.units());
    DeletedWords deleted;
    deleted.add_from(known, words, known.letters().without(text.letters()));
    const auto same = same_words(deleted.words, words_here, Moved::Words);
    std::vector<bool> are_there(words.size()), are_known(text.units().size());
    for (std::size_t i = 0; i < same.size(); ++i)
        if (deleted.are_deleted[i] && same[i] != no_word) {
            are_there[deleted.indexes[i]] = true;
            const auto next = same[i] + 1;
            const auto end = next < words_here.size() ? words_here[next].at : are_known.size();
            std::fill(are_known.begin() + static_cast<std::ptrdiff_t>(words_here[same[i]].at),
                      are_known.begin() + static_cast<std::ptrdiff_t>(end), true);
        }
    known.erase(known.deleted_by(without_words(known.units(), words, are_there)));
    const auto edit = text.edit_to(known);
    if (!edit)
        return std::nullopt;

    const auto is_letter = [](char16_t unit) { return unit != u' ' && unit != u'\n'; };
    TextOp op;
    for (const auto& part : edit->parts())
        if (const auto* insert = std::get_if<Insert>(&part)) { // These programs compare whole words.
            const auto at = op.base_len();
            const bool joins = at > 0 && is_letter(text.units()[at - 1]) && is_letter(insert->units.front());
            op.insert(joins ? u" " : u"");
            op.insert(insert->units);
            op.insert(is_letter(insert->units.back()) ? u" " : u"");
        } else if (const auto* kept = std::get_if<Retain>(&part))
            op.retain(kept->count);
        else
            for (auto left = std::get<Delete>(part).count; left > 0; --left)
                are_known[op.base_len()] ? op.retain(1) : op.remove(1);
    return op;
}

} // namespace velmo::notes
