#include "core/base64url.h"
#include "core/hash.h"
#include "core/json.h"
#include "messenger/notes/stored_note.h"

#include <gtest/gtest.h>

#include <gmock/gmock.h>
#include <sstream>

namespace velmo::notes {
namespace {

using testing::UnorderedElementsAreArray;

void write(StoredNote& note, std::u16string_view text, LetterName next) {
    ASSERT_TRUE(note.text.edit(textop::diff(note.text.units(), text), next));
    note.unsent = true;
}
Envelope copy_of(std::string text, std::int64_t time) {
    auto copy = Envelope::make(EnvelopeType::Note);
    copy.text = std::move(text);
    copy.ts = time;
    return copy;
}
std::string text_of(const StoredNote& note) { return textop::utf16_to_string(note.text.units()); }
/// Of what two wrote in one place, either may come first.
std::vector<std::string> lines_of(const StoredNote& note) {
    std::vector<std::string> lines;
    std::istringstream text(text_of(note));
    for (std::string line; std::getline(text, line);)
        lines.push_back(line);
    return lines;
}

} // namespace

/// These don't name letters. They say which text they had before, or how to get from theirs to the one that
/// others know.
TEST(NoteCopies, OfOlderProgramsChangeWhatTheirWritersChanged) {
    StoredNote ada, ben;
    write(ada, u"milk\nbread\n", {1, 1});
    take_copy(ben, publish(copy_of("", 2), ada));
    EXPECT_FALSE(ben.unsent);
    write(ben, u"milk\nbread\ntea\n", {2, 1});

    const auto mark = b64url(sha256(bytes_of("milk\nbread\n")));
    const struct {
        std::optional<std::string> target, state;
        std::vector<std::string> lines;
    } cases[] = {
        {mark, {}, {"bread", "tea", "eggs"}},
        {{}, R"(["milk\n",6,-5])", {"bread", "tea", "eggs"}},
        {{}, {}, {"milk", "bread", "tea", "eggs"}}, // Nobody knows whether they ever had milk.
    };
    for (const auto& [target, state, lines] : cases) {
        auto copy = copy_of("bread\neggs\n", 3);
        copy.target = target;
        copy.state = state;
        auto note = ben;
        const auto before = note.text.units();
        EXPECT_EQ(take_copy(note, copy).apply(before), note.text.units());
        EXPECT_THAT(lines_of(note), UnorderedElementsAreArray(lines));
        EXPECT_TRUE(note.unsent);
        // Ada receives both. The eggs that each of them has named stand there once.
        auto adas = ada;
        take_copy(adas, copy);
        take_copy(adas, publish(copy_of("", 4), note));
        EXPECT_THAT(lines_of(adas), UnorderedElementsAreArray(lines));
    }
}

TEST(NoteCopies, MakeNoNoteGrowWithoutEndButShortenIt) {
    StoredNote ada;
    for (std::uint64_t writer = 1; writer < 6; ++writer) {
        StoredNote other;
        write(other, std::u16string(longest_on_server, static_cast<char16_t>('a' + writer)), {writer, 1});
        take_copy(ada, publish(copy_of("", 1), other));
    }
    EXPECT_LT(ada.text.units().size(), 3 * longest_on_server);

    // Somebody pastes too much, and then writes something short instead.
    StoredNote ben;
    ada = {};
    for (const auto& text : {std::u16string(3 * longest_on_server, u'a'), std::u16string(u"See the file")}) {
        write(ben, text, {1, ben.text.units().empty() ? 1U : 1'000'000U});
        take_copy(ada, publish(copy_of("", 1), ben));
        EXPECT_TRUE(ada.text.units() == text);
    }
}

/// Somebody sends a text with names that don't belong to it.
TEST(NoteCopies, WithWrongNamesCountAsTheirText) {
    StoredNote ada, ben;
    write(ada, u"milk\n", {1, 1});
    auto copy = publish(copy_of("", 2), ada);
    copy.text = "milk and tea\n";
    write(ben, u"bread\n", {2, 1});
    take_copy(ben, copy);
    EXPECT_EQ(text_of(ben), "bread\nmilk and tea\n");
}

} // namespace velmo::notes
