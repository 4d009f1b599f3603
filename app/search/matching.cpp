#include "app/search/matching.h"

#include "core/fold.h"
#include "core/text.h"
#include "core/utf8.h"

#include <fmt/ranges.h>

#include <algorithm>

namespace velmo::search {

namespace {

/// Text folded for comparison, with the original position of each character.
struct FoldedText {
    explicit FoldedText(std::string_view original) : length(original.size()) {
        for (std::size_t at = 0; at < original.size();) {
            const Start start{folded.size(), at};
            const auto character = utf8::next(original, at);
            text::append_folded(folded, character);
            // A vowel sign belongs to the letter before it.
            if (!text::is_vowel_sign(character))
                starts.push_back(start);
        }
    }

    /// Maps a position in the folded text to the original. A position inside a character's folded form maps
    /// to the end of that character.
    std::size_t original_of(std::size_t place) const {
        const auto next = std::ranges::upper_bound(starts, place, {}, &Start::folded);
        if (next != starts.begin() && std::prev(next)->folded == place)
            return std::prev(next)->original;
        return next == starts.end() ? length : next->original;
    }

    struct Start {
        std::size_t folded;
        std::size_t original;
    };
    std::string folded;
    std::vector<Start> starts;
    std::size_t length;
};

std::vector<std::string> split_at_spaces(std::string_view text) {
    std::vector<std::string> pieces(1);
    for (std::size_t at = 0; at < text.size();) {
        const auto start = at;
        if (!text::is_space(utf8::next(text, at)))
            pieces.back() += text.substr(start, at - start);
        else if (!pieces.back().empty())
            pieces.emplace_back();
    }
    if (pieces.back().empty())
        pieces.pop_back();
    return pieces;
}

std::vector<std::string_view> words_of(std::string_view text) { return text::words(text, text.size()); }

void append_ranges(std::vector<Range>& ranges, const FoldedText& text, std::string_view query) {
    const auto wanted = text::fold(text::trim(query));
    if (wanted.empty())
        return;
    for (auto at = text.folded.find(wanted); at != std::string::npos;
         at = text.folded.find(wanted, at + wanted.size())) {
        const Range range{text.original_of(at), text.original_of(at + wanted.size())};
        if (range.start < range.end)
            ranges.push_back(range);
    }
}

} // namespace

std::vector<Range> find_ranges(std::string_view text, std::string_view query) {
    std::vector<Range> ranges;
    append_ranges(ranges, FoldedText(text), query);
    return ranges;
}

std::vector<Range> match_ranges(std::string_view text, std::string_view query) {
    const FoldedText folded(text);
    std::vector<Range> found;
    append_ranges(found, folded, query);
    if (!found.empty())
        return found;

    for (const auto word : words_of(query))
        append_ranges(found, folded, word);
    std::ranges::sort(found, {}, &Range::start);
    std::vector<Range> merged;
    for (const auto& range : found) {
        if (merged.empty() || range.start >= merged.back().end)
            merged.push_back(range);
        else
            merged.back().end = std::max(merged.back().end, range.end);
    }
    return merged;
}

Query::Query(std::string_view typed)
    : m_words(split_at_spaces(text::fold(typed))), m_text(fmt::format("{}", fmt::join(m_words, " "))) {}

Fit Query::fit(std::string_view name) const {
    const auto folded = text::fold(name);
    if (folded.starts_with(m_text))
        return Fit::Start;
    const auto names_words = words_of(folded);
    const auto starts_a_word = [&](const std::string& word) {
        return std::ranges::any_of(names_words, [&](auto whole) { return whole.starts_with(word); });
    };
    if (std::ranges::all_of(m_words, starts_a_word))
        return Fit::StartsOfWords;
    const auto is_inside = [&](const std::string& word) { return folded.contains(word); };
    return std::ranges::all_of(m_words, is_inside) ? Fit::Inside : Fit::None;
}

std::optional<int> Query::rank(std::string_view name, std::string_view second_name) const {
    if (const auto fits = fit(name); fits != Fit::None)
        return static_cast<int>(fits);
    if (const auto fits = fit(second_name); fits != Fit::None && !second_name.empty())
        return static_cast<int>(Fit::None) + static_cast<int>(fits);
    return std::nullopt;
}

} // namespace velmo::search
