#include "messenger/notes/words.h"

#include "core/text_op.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace velmo::notes {
namespace {

/// The words of a copy that the text here has, too, in the order of the text.
std::string found(std::u16string_view copy, std::u16string_view here, bool are_known) {
    auto words = words_of(copy);
    const auto others = words_of(here);
    for (auto& word : words)
        word.is_known = are_known;
    const auto places = find_words(words, others);
    std::string text;
    for (std::size_t i = 0; i < others.size(); ++i)
        if (std::ranges::find(places, i) != places.end())
            text += textop::utf16_to_string(others[i].text) + ' ';
    return text;
}

} // namespace

TEST(Words, AreFoundInAnotherVersionOfTheirLine) {
    const struct {
        std::u16string_view copy, here;
        std::string same;
        bool are_known = false;
    } cases[] = {
        {u"milk\nred tea\n", u"red tea\nbread\nmilk", "red tea milk "}, // lines in another order
        {u"buy the milk", u"buy the red milk", "buy the milk "},        // a line that was changed
        {u"lock the door", u"sell the car", ""},                        // two lines with a common word
        {u"tea\ntea", u"tea\ntea\ntea", "tea tea "},                    // as often as both have it
        {u"a b\nmilk c", u"a b milk\nc d e f", "milk ", false},         // the lines with most in common
        {u"a b\nmilk c", u"a b milk\nc d e f", "a b milk c ", true}, // others knew them, so they have moved
        {u"买红茶\n买米", u"买米\n买茶", "买 米 买 茶 "},            // each character is a word
    };
    for (const auto& [copy, here, same, are_known] : cases)
        EXPECT_EQ(found(copy, here, are_known), same) << textop::utf16_to_string(copy);
}

/// Nobody may slow the program down with texts that repeat themselves or nearly match everywhere.
TEST(Words, AreFoundInLongLinesToo) {
    std::u16string one, other;
    for (int i = 0; i < 20'000; ++i) {
        const auto word = textop::string_to_utf16(std::to_string(i));
        one += word + u' ';
        other += (i == 9'000 || i == 10'000 ? u"new" : word) + u' ';
    }
    const auto words = words_of(one), others = words_of(other);
    EXPECT_EQ(std::ranges::count(find_words(words, others), no_word), 2);
}

/// Somebody wrote a word anew that was deleted here, and deleted one that nobody had told them.
TEST(Words, AreOnlyThoseThatTheirWriterCouldMean) {
    auto here = words_of(u"milk tea");
    here[0].is_there = false;
    const auto words = words_of(u"milk tea");
    EXPECT_EQ(find_words(words, here), (std::vector<std::size_t>{no_word, 1}));
    auto deleted = words_of(u"tea");
    deleted[0].is_there = false;
    EXPECT_TRUE(find_deleted(deleted, here).empty());
    here[1].is_known = true;
    EXPECT_EQ(find_deleted(deleted, here).at(0).text, u"tea");
}

} // namespace velmo::notes
