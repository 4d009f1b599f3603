#include "messenger/notes/twins.h"

#include "core/hash.h"
#include "messenger/notes/deleted_words.h"

#include <algorithm>
#include <bit>

namespace velmo::notes {
namespace {

bool any_made_up(const LetterNames& names) {
    return !names.empty() && names.ranges().back().first.is_made_up(); // They come last.
}

} // namespace

std::uint64_t made_up_writer(std::string_view text, std::int64_t time) {
    constexpr std::int64_t minute = 60'000;
    constexpr std::uint64_t latest = (std::uint64_t(1) << 26) - 1, most = (std::uint64_t(1) << 21) - 1;
    ByteArray<8> hash;
    std::ranges::copy_n(sha256(bytes_of(text)).begin(), hash.size(), hash.begin());
    return LetterName::made_up | (static_cast<std::uint64_t>(time / minute) & latest) << 37 |
           (std::bit_cast<std::uint64_t>(hash) & most) << 16;
}

SharedText renamed(const SharedText& text) {
    SharedText fresh;
    fresh.insert(0, text.units(), {made_up_writer(text.names(), 0), 1});
    return fresh;
}

SharedText rewritten(const SharedText& text, const LetterNames& deleted) {
    auto fresh = renamed(text);
    fresh.erase(text.letters().with(deleted.without(deleted.without(text.seen()))));
    return fresh;
}

void drop_twins(SharedText& one, SharedText& other) {
    const auto ones = one.letters().without(other.seen()), others = other.letters().without(one.seen());
    if (ones.empty() || others.empty() || (!any_made_up(ones) && !any_made_up(others)))
        return;
    const auto names = one.letter_names(), other_names = other.letter_names();
    const auto new_words = [](const SharedText& text, const std::vector<LetterName>& names,
                              const LetterNames& news) {
        auto words = words_of(text.units());
        std::erase_if(words, [&](const Word& word) { return !news.contains(names[word.at]); });
        return words;
    };
    const auto words = new_words(one, names, ones), other_words = new_words(other, other_names, others);
    const auto found = find_words(words, other_words);
    std::vector<Word> dropped, other_dropped;
    for (std::size_t i = 0; i < found.size(); ++i) {
        if (found[i] == no_word)
            continue;
        const auto &word = words[i], &twin = other_words[found[i]];
        const auto name = names[word.at], other_name = other_names[twin.at];
        if (std::max(name, other_name).is_made_up())
            name < other_name ? other_dropped.push_back(twin) : dropped.push_back(word);
    }
    const auto gone = letters_of(one, one.letters(), dropped, ones),
               other_gone = letters_of(other, other.letters(), other_dropped, others);
    one.erase(gone);
    other.erase(other_gone);
}

void reconcile(SharedText& one, SharedText& other) {
    if (!one.agrees_with(other)) {
        one = renamed(one);
        other = renamed(other);
    }
    drop_twins(one, other);
}

} // namespace velmo::notes
