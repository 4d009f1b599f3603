#include "core/base64url.h"
#include "core/hash.h"
#include "core/json.h"
#include "messenger/notes/merge.h"
#include "messenger/notes/stored_note.h"
#include "messenger/notes/word_pairs.h"
#include "messenger/notes/words.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <iterator>
#include <numeric>
#include <random>
#include <set>

namespace velmo::notes {
namespace {

/// Two texts that were made of one that both knew.
std::u16string merge_texts(const std::u16string& common, std::u16string_view mine,
                           std::u16string_view theirs) {
    const auto before = known_version(common);
    return merge(changed(before, theirs), changed(before, mine)).text;
}

/// The order of lines is the first text's.
std::multiset<std::u16string> sorted_words(std::u16string_view text) {
    std::multiset<std::u16string> words;
    for (const auto word : words_of(text))
        if (!is_line_break(word))
            words.emplace(bare(word));
    return words;
}

} // namespace

TEST(NoteMerge, KeepsWhatEitherSideDid) {
    struct {
        std::u16string common, mine, theirs, merged;
    } const cases[] = {
        {u"a b c ", u"a x b c ", u"a b c y ", u"a x b c y "},
        {u"a b c ", u"a c ", u"a b c ", u"a c "},
        {u"a b c ", u"b c ", u"a b ", u"b "},
        {u"a ", u"a x ", u"a x ", u"a x "},
        {u"", u"mine ", u"", u"mine "},
        // The last word has no space behind it, until somebody writes on.
        {u"milk", u"milk\nbread", u"milk tea", u"milk tea\nbread"},
        {u"milk", u"milk\nbread", u"milk\ntea", u"milk\ntea\nbread"},
        {u"a b", u"a", u"a b c", u"a c"},
        {u"", u"one", u"two", u"two\none"},
        // Written on in a line, while others add new ones or put them in another order.
        {u"milk\nbread", u"milk 2 liters\nbread", u"milk\nbread\ntea", u"milk 2 liters\nbread\ntea"},
        {u"milk\nbread", u"milk 2 liters\nbread", u"milk\ntea\nbread", u"milk 2 liters\ntea\nbread"},
        {u"milk\neggs and ham\ntea", u"milk\neggs and ham\ntea", u"tea\nmilk\neggs\nand ham",
         u"tea\nmilk\neggs\nand ham"},
        {u"milk\nbread\ntea", u"milk\ntea", u"milk\nfresh bread\ntea", u"milk\nfresh\ntea"},
        // Written in its place, not behind what others wrote after it.
        {u"buy milc", u"buy a milk", u"buy milc today", u"buy a milk today"},
        // One replaced the line's last word and went on below, while the other wrote on behind that word.
        {u"butter and milk\noat milk", u"butter and milk (2 liters)\noat milk",
         u"butter and cream\nnuts\noat milk", u"butter and cream (2 liters)\nnuts\noat milk"},
    };
    for (const auto& [common, mine, theirs, merged] : cases) {
        EXPECT_EQ(merge_texts(common, mine, theirs), merged);
        EXPECT_EQ(sorted_words(merge_texts(common, theirs, mine)), sorted_words(merged));
        EXPECT_EQ(diff(mine, merged).apply(mine), merged);
    }
}

/// A word that only one of two texts has is either new there, or was deleted in the other.
TEST(NoteMerge, TellsDeletedWordsFromNewOnes) {
    const auto old = known_version(u"milk bread");
    const auto bought = told(changed(old, u"bread")); // and everybody has heard of it
    EXPECT_EQ(merge(bought, old).text, u"bread");
    EXPECT_EQ(merge(old, bought).text, u"bread");
    EXPECT_EQ(merge(bought, changed(known_version(u""), u"tea")).text, u"bread\ntea");
    // Written once more, it stands there whoever has heard of what.
    const auto again = changed(bought, u"milk bread");
    for (const auto& version : {again, told(again)})
        for (const auto& other : {old, bought}) {
            EXPECT_EQ(merge(version, other).text, u"milk bread");
            EXPECT_EQ(merge(other, version).text, u"milk bread");
        }
}

/// Older programs don't say what they deleted, only which text they had before.
TEST(NoteMerge, TakesCopiesOfOlderPrograms) {
    const StoredNote note{
        .text = u"milk bread tea", .known = known_version(u"milk bread"), .common = "milk bread"};
    auto copy = Envelope::make(EnvelopeType::Note);
    copy.ts = 2;
    copy.text = "bread eggs";
    copy.target = b64url(sha256(bytes_of(note.common)));
    EXPECT_EQ(sorted_words(with_copy(note, copy).text), sorted_words(u"bread eggs tea"));
    copy.target = b64url(sha256(bytes_of("another text")));
    EXPECT_EQ(sorted_words(with_copy(note, copy).text), sorted_words(u"milk bread eggs tea"));
}

/// Somebody opened the note while others were writing. What they are told is a moment old, and a slip of the
/// pen in it has been corrected since.
TEST(NoteMerge, ACopyForNewcomersBringsBackNoWords) {
    const auto told_then = told(changed(known_version(u"milk bread"), u"bread teh"));
    auto copy = Envelope::make(EnvelopeType::Note);
    copy.ts = 1;
    copy.text = textop::utf16_to_string(told_then.text);
    copy.state = json::write(told_then.known.to_json().value());
    const StoredNote note{
        .text = u"milk bread the", .known = known_version(u"milk bread the"), .common = "milk bread"};
    EXPECT_EQ(with_copy(note, copy).text, u"bread the");
}

TEST(NoteMerge, CopiesDontMakeANoteGrowWithoutEnd) {
    StoredNote note;
    for (int i = 0; i < 5; ++i) {
        auto copy = Envelope::make(EnvelopeType::Note);
        copy.ts = i + 2;
        copy.text = std::string(longest_on_server, static_cast<char>('a' + i));
        note = with_copy(note, copy);
    }
    EXPECT_LT(note.text.size(), 3 * longest_on_server);
}

/// Somebody pastes too much, and then writes something short instead.
TEST(NoteMerge, AVeryLongNoteArrivesAndGoes) {
    StoredNote ada;
    StoredNote ben;
    for (const auto& text : {std::u16string(3 * longest_on_server, u'a'), std::u16string(u"See the file")}) {
        ben.text = text;
        ada = with_copy(ada, publish(Envelope::make(EnvelopeType::Note), ben));
        EXPECT_TRUE(ada.text == text);
    }
}

/// Ben and Cleo were away, and each missed what Ada did in the meantime. She has deleted more in her life
/// than she can tell or remember.
TEST(NoteMerge, WhatWasDeletedLastIsToldAndRememberedLongest) {
    for (const std::size_t deleted_before : {100, 8'000, 80'000}) {
        StoredNote adas{.text = u"milk bread", .known = {}, .common = "milk bread tea"};
        adas.known = changed(known_version(u"milk bread tea " + std::u16string(deleted_before, u'x')),
                             u"milk bread tea");
        const StoredNote bens{
            .text = u"milk bread tea", .known = known_version(u"milk bread tea"), .common = adas.common};
        const auto copy = publish(Envelope::make(EnvelopeType::Note), adas);
        EXPECT_EQ(with_copy(bens, copy).text, u"milk bread") << deleted_before;

        auto cleos = bens;
        cleos.text = u"milk bread tea eggs";
        EXPECT_EQ(with_copy(adas, publish(Envelope::make(EnvelopeType::Note), cleos)).text,
                  u"milk bread eggs")
            << deleted_before;
    }
}

/// Even if it is the only word that stands just once in both.
TEST(NoteMerge, ASingleWordInCommonDoesNotHideTheRest) {
    Dictionary dictionary;
    const auto one = dictionary[words_of(u"house la li la li my tree")];
    const auto other = dictionary[words_of(u"tree la li la li lo la")];
    EXPECT_EQ(partners(one, other), (Numbers{none, 1, 2, 3, 4, none, none}));
}

/// Whoever writes apart from others has words, or beginnings of words, in common with them.
TEST(NoteMerge, TellsAMovedWordFromOneThatBothWrote) {
    constexpr Leftover gone{.deleted = 1}, written{.text = Leftover::New}, known{.text = Leftover::Known};
    struct {
        Leftover first, second;
        bool in_company;
        std::optional<Side> moved;
    } const cases[] = {
        {known, known, false, Side::Second},   {known, written, true, Side::Second},
        {known, written, false, std::nullopt}, {written, written, true, std::nullopt},
        {known, gone, false, Side::First}, // deleted by somebody who had it elsewhere
        {gone, known, false, Side::Second},    {written, gone, false, std::nullopt}, // written again
        {gone, gone, false, std::nullopt},
    };
    for (const auto& [first, second, in_company, moved] : cases)
        EXPECT_EQ(moved_one(first, second, in_company), moved) << &first - &cases[0].first;
}

TEST(NoteMerge, LeavesLinesWholeThatWereWrittenApart) {
    const auto before = known_version(u"Shopping:");
    for (const auto& [mine, theirs] :
         {std::pair(u"and a new lamp for the kitchen", u"I bought a cake"), std::pair(u"teabags", u"tea"),
          std::pair(u"1 bread", u"1 lemon"), std::pair(u"10 eggs", u"1 bread"),
          std::pair(u"the sun comes up\nthe birds sing", u"the rain falls\nthe river grows"),
          std::pair(u"\nthe sun comes up", u"\nthe rain falls")}) {
        const auto first = changed(before, before.text + u"\n" + mine);
        const auto second = changed(before, before.text + u"\n" + theirs);
        const auto both = before.text + u"\n" + mine + u"\n" + theirs;
        EXPECT_EQ(merge(first, second).text, both);
        EXPECT_EQ(merge(first, told(second)).text, both); // A third person knows it.
        EXPECT_EQ(merge(told(first), second).text, both);
    }
}

TEST(NoteMerge, ACopyForNewcomersDeletesNothingThatWasOnlyMoved) {
    EXPECT_EQ(without_deleted(known_version(u"milk\nbread"), known_version(u"bread\nmilk")).text,
              u"milk\nbread");
    // Others still have the word elsewhere, but here it stands once more.
    const auto before = known_version(u"2 onions\n5 onions");
    EXPECT_EQ(without_deleted(before, told(changed(before, u"2 onions"))).text, u"2 onions");
}

/// Both got a long text of which neither knows that the other has it, and each wrote a word.
TEST(NoteMerge, KeepsOneOfALongTextThatIsNewToBoth) {
    std::u16string text;
    for (int line = 0; line < 100; ++line)
        text += u"line " + textop::string_to_utf16(std::to_string(line)) + u"\n";
    EXPECT_EQ(sorted_words(merge_texts(u"", text + u"mine", text + u"theirs")),
              sorted_words(text + u"mine theirs"));
}

/// However much two people changed while they were apart.
TEST(NoteMerge, PutsEachWordOfLongTextsInOnce) {
    constexpr std::size_t written_before = 3000, changes = 4000;
    std::mt19937 dice(1);
    std::size_t count = 0;
    const auto change = [&](std::vector<std::u16string>& words, std::size_t times, unsigned deletes_in_ten) {
        for (; times > 0; --times) {
            const auto place = words.begin() + static_cast<std::ptrdiff_t>(dice() % (words.size() + 1));
            if (place != words.end() && dice() % 10 < deletes_in_ten)
                words.erase(place);
            else
                words.insert(place, textop::string_to_utf16(std::to_string(++count)) + u' ');
        }
        return std::accumulate(words.begin(), words.end(), std::u16string());
    };
    std::vector<std::u16string> before;
    const auto common = change(before, written_before, 0);
    auto ours = before, theirs = before;
    const auto mine = change(ours, changes, 5), other = change(theirs, changes, 5);

    const std::set old(before.begin(), before.end()), left(ours.begin(), ours.end()),
        right(theirs.begin(), theirs.end());
    std::multiset<std::u16string> expected, merged;
    for (const auto& word : left)
        if (!old.contains(word) || right.contains(word))
            expected.insert(word);
    std::ranges::set_difference(right, old, std::inserter(expected, expected.end()));
    std::u16string word;
    for (const auto unit : merge_texts(common, mine, other)) {
        word += unit;
        if (unit == u' ')
            merged.insert(std::exchange(word, {}));
    }
    EXPECT_TRUE(merged == expected) << merged.size() << " words in place of " << expected.size();
}

/// In a script without spaces a long note has more words than can be compared quickly.
TEST(NoteMerge, KeepsEachLineOfANoteWithVeryManyWordsOnce) {
    std::u16string text;
    for (char16_t line = 0; line < 2500; ++line)
        text += std::u16string(39, char16_t(0x4e00 + line)) + u'\n';
    auto mine = text, theirs = text;
    mine.insert(400, u"mine\n");
    theirs.insert(4000, u"theirs\n");
    theirs.erase(0, 40);
    const auto merged = merge_texts(text, mine, theirs);
    EXPECT_TRUE(merged == theirs.insert(360, u"mine\n"));
}

/// Many parts between words that both have, and nothing but the same few words in each.
TEST(NoteMerge, WhatSomebodyWritesToBeSlowCostsLittle) {
    std::mt19937 dice(1);
    std::u16string texts[2];
    for (char16_t part = 0; part < 55; ++part)
        for (auto& text : texts) {
            text += char16_t(0x5000 + part);
            for (int word = 0; word < 1300; ++word)
                text += char16_t(0x4000 + dice() % 2);
        }
    StoredNote note;
    note.text = texts[0];
    note.known = known_version(texts[0]);
    auto copy = Envelope::make(EnvelopeType::Note);
    copy.text = textop::utf16_to_string(texts[1]);
    copy.state = "[]";
    const auto before = std::clock();
    std::ignore = with_copy(note, copy);
    const auto took = static_cast<double>(std::clock() - before) / CLOCKS_PER_SEC;
    EXPECT_LT(took, 1); // 0.2 s where nothing else runs
    RecordProperty("seconds", std::to_string(took));
}

} // namespace velmo::notes
