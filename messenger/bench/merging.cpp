/*
 * Times how long it takes to merge a copy of a note into the stored one, for texts with few
 * different words, with many, or with words in another order. Small functions give the word at a
 * position, text_of strings them together up to a length, and measure() merges two such versions
 * and compares the result with the note.
 */
#include "core/text_op.h"
#include "messenger/bench/measure.h"
#include "messenger/bench/messenger_sections.h"
#include "messenger/notes/stored_note.h"

#include <fmt/format.h>

#include <ctime>
#include <functional>
#include <random>

namespace velmo::bench {
namespace {

/// What a copy may have at most.
constexpr std::size_t longest = 150'000, most_deleted = 60'000;

using Write = std::function<std::u16string(std::size_t)>;

// The words must not be empty, or the loop wouldn't end. The last one may be cut off at the
// length.
std::u16string text_of(const Write& word, std::size_t length = longest) {
    std::u16string text;
    for (std::size_t i = 0; text.size() < length; ++i)
        text += word(i);
    text.resize(length);
    return text;
}

std::u16string number(std::size_t i) { return textop::string_to_utf16(fmt::format("{} ", i)); }
/// A character that is a word of its own.
std::u16string sign(std::size_t i) { return {char16_t(0x4000 + i % 0x5000)}; }

/// A text from which somebody deleted a sign in front of each of its first characters.
notes::Version with_deleted(const Write& word, std::size_t length) {
    notes::Version version{.text = text_of(word, length), .known = {}};
    // Of 150,000 characters, 60,000 get a deleted sign in front, so `known` results in 210,000
    // units; of 37,500, each one does.
    const auto deleted = std::min(length, most_deleted);
    for (std::size_t i = 0; i < deleted; ++i) {
        version.known.insert(word(i));
        version.known.retain(1);
    }
    version.known.retain(length - deleted);
    return version;
}

void measure(std::string_view what, const notes::Version& here, const notes::Version& there) {
    notes::StoredNote note;
    note.text = here.text + u" mine"; // which others don't know
    note.known = here;
    auto copy = Envelope::make(EnvelopeType::Note);
    copy.ts = 1;
    copy.text = textop::utf16_to_string(there.text);
    // value() needs valid UTF-16: the signs lie between 0x4000 and 0x8FFF, below the surrogates.
    copy.state = json::write(there.known.to_json().value());
    std::vector<double> times;
    for (int round = 0; round < 5; ++round) {
        // Processor time, so waiting for other programs doesn't count.
        const auto start = std::clock();
        const auto merged = notes::with_copy(note, copy);
        notes::diff(note.text, merged.text);
        times.push_back(static_cast<double>(std::clock() - start) * 1000 / CLOCKS_PER_SEC);
    }
    std::ranges::sort(times);
    print(what, times[2], "ms");
}

} // namespace

void measure_merging() {
    // The fixed seed gives the same sequence in each run. The random texts all draw from this one
    // generator, so the two sides of a comparison get different numbers.
    std::mt19937 dice(1);
    const auto any = [&](std::size_t words) {
        return [&dice, words](std::size_t) { return sign(dice() % words); };
    };
    // With a distance of 30, position 0 gives sign 2, position 30 sign 3 and so on up to sign
    // 5001: each stands once in a text, in the same order on both sides, with random signs 0 and 1
    // in between.
    const auto between = [&](std::size_t distance) {
        return [&dice, distance](std::size_t i) {
            return i % distance == 0 ? sign(2 + i / distance) : sign(dice() % 2);
        };
    };
    // Can't fall below 0: each word has at least one unit, so 150,000 units need at most as many
    // words.
    const auto reversed = [](const Write& word) {
        return [word](std::size_t i) { return word(longest - i); };
    };
    const auto same = [](const std::u16string& word) { return [word](std::size_t) { return word; }; };
    // Gives one to 500 letters and a blank, then starts again. Reversed, it begins with one letter
    // (150,000 % 500 + 1), followed by 500, 499 and so on.
    const auto grown = [](std::size_t i) { return std::u16string(i % 500 + 1, u'a') + u' '; };
    struct {
        std::string_view what;
        Write here, there;
    } const texts[] = {
        {"the same number in each line", same(u"1\n"), same(u"1\n1 ")},
        {"only line breaks", same(u"\n"), same(u"\n\n\n1")},
        {"one long word", same(u"a"), same(u"aa")},
        {"hardly anything but blanks", same(u" "), same(u"a                ")},
        {"each word another one", number, [](std::size_t i) { return number(i + longest); }},
        {"each word another one, in reverse", number, reversed(number)},
        {"each sign another one, in reverse", sign, reversed(sign)},
        {"two signs", any(2), any(2)},
        {"two signs, and others between them", between(1000), between(1000)},
        {"two signs, and many others between them", between(30), between(30)},
        {"a hundred signs", any(100), any(100)},
        {"all signs", any(0x5000), any(0x5000)},
        {"beginnings of one word", grown, reversed(grown)},
    };
    for (const auto& [what, here, there] : texts)
        measure(what, notes::known_version(text_of(here)), notes::known_version(text_of(there)));
    for (const std::size_t words : {1, 2, 100, 0x5000})
        for (const auto length : {longest, longest / 4}) // The words of shorter ones are compared one by one.
            measure(fmt::format("{} signs in {}, and as many deleted", words, length),
                    with_deleted(any(words), length), with_deleted(any(words), length));
}

} // namespace velmo::bench
