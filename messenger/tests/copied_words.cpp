#include "messenger/notes/copied_words.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace velmo::notes {
namespace {

/// The words of a text that another version has, too, in the order of the other one.
std::string common(std::u16string_view one, std::u16string_view other, Moved moved) {
    const auto words = words_of(one), others = words_of(other);
    const auto same = same_words(words, others, moved);
    std::string text;
    for (std::size_t i = 0; i < others.size(); ++i)
        if (std::ranges::find(same, i) != same.end())
            text += textop::utf16_to_string(others[i].text) + ' ';
    return text;
}

} // namespace

TEST(CopiedWords, AreSameInTheirLines) {
    const struct {
        std::u16string_view one, other;
        std::string same;
        Moved moved = Moved::Lines;
    } cases[] = {
        {u"milk\nred tea\n", u"red tea\nbread\nmilk", "red tea milk "}, // lines in another order
        {u"buy the milk", u"buy the red milk", "buy the milk "},        // a line that was changed
        {u"lock the door", u"sell the car", ""},                        // two lines with a common word
        {u"tea\ntea", u"tea\ntea\ntea", "tea tea "},                    // as often as both have it
        {u"a b\nmilk c", u"a b milk\nc d e f", "a b milk c ", Moved::Words},
        {u"买红茶\n买米", u"买米\n买茶", "买 米 买 茶 "}, // each character is a word
    };
    for (const auto& [one, other, same, moved] : cases)
        EXPECT_EQ(common(one, other, moved), same);
}

/// Nobody may slow the program down with texts that repeat themselves or nearly match everywhere.
TEST(CopiedWords, AreFoundInLongLinesToo) {
    std::u16string one, other;
    for (int i = 0; i < 20'000; ++i) {
        const auto word = textop::string_to_utf16(std::to_string(i));
        one += word + u' ';
        other += (i % 1000 == 0 ? u"new" : word) + u' ';
    }
    const auto words = words_of(one), others = words_of(other);
    const auto same = same_words(words, others, Moved::Lines);
    EXPECT_EQ(std::ranges::count(same, no_word), 20);
}

/// The state leads from a copy to the text that others know. Older programs put deleted words anywhere.
TEST(CopiedWords, SayWhatTheirWriterDid) {
    const std::u16string copy = u"milk\nred tea";
    TextOp known;
    known.insert(u"bread\n");
    known.retain(5);
    known.remove(4);
    known.retain(3);
    known.insert(u"green ");
    const auto copied = words_of(copy);
    const auto words = known_words(copy, copied, known);
    std::string text;
    for (std::size_t i = 0; i < words.words.size(); ++i)
        text += (words.in_copy[i] == no_word ? "-" : "") + textop::utf16_to_string(words.words[i].text) + ' ';
    EXPECT_EQ(text, "milk tea -green -bread ");
    EXPECT_EQ(words.words[1].line, words.words[2].line);
    EXPECT_EQ(words.kept().in_copy, (std::vector<std::size_t>{0, 2}));
}

TEST(CopiedWords, StandBesideTheirNeighbours) {
    const struct {
        std::u16string_view text, copy, both;
    } cases[] = {
        {u"milk\ntea\n", u"milk\nbread\ntea\n", u"milk\nbread\ntea\n"}, // a line below the same one
        {u"milk\ntea\n", u"bread\ntea", u"milk\nbread\ntea\n"}, // in front of the first that both have
        {u"red tea", u"hot red green tea now", u"hot red green tea now"},
        {u"milk\n", u"eggs\nsalt\n", u"milk\neggs\nsalt\n"}, // nothing in common: at the end
        {u"", u"eggs", u"eggs\n"},
    };
    for (const auto& [text, copy, both] : cases) {
        const auto words = words_of(text), copied = words_of(copy);
        const auto here = same_words(copied, words, Moved::Lines);
        std::vector<bool> are_new;
        for (const auto word : here)
            are_new.push_back(word == no_word);
        TextOp op;
        for (const auto& [at, begin, end, ends_line] : additions(text, words, copy, copied, here, are_new)) {
            op.retain(at - op.base_len());
            op.insert(copy.substr(begin, end - begin));
            op.insert(ends_line ? u"\n" : u"");
        }
        op.retain(text.size() - op.base_len());
        EXPECT_EQ(textop::utf16_to_string(*op.apply(text)), textop::utf16_to_string(both));
    }
}

TEST(CopiedWords, LeaveNoBlanksBehind) {
    const struct {
        std::u16string_view text;
        std::vector<bool> are_gone;
        std::u16string_view rest;
    } cases[] = {
        {u"red hot tea\nmilk", {true, false, false, false}, u"hot tea\nmilk"},
        {u"red hot tea\nmilk", {false, true, true, false}, u"red\nmilk"},
        {u"red hot tea\nmilk", {true, true, true, false}, u"milk"},
    };
    for (const auto& [text, are_gone, rest] : cases)
        EXPECT_EQ(without_words(text, words_of(text), are_gone).apply(text), rest);
}

} // namespace velmo::notes
