#include "core/ids.h"
#include "messenger/notes/stored_note.h"
#include "store/schema.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <gmock/gmock.h>
#include <sstream>

namespace velmo::notes {
namespace {

using testing::UnorderedElementsAreArray;

/// A note as it was stored before letters had names.
struct OldNote {
    std::string text;
    std::string known;  ///< to others
    std::string common; ///< what everybody was sent last
    std::int64_t time = 1;
};

/// The same note after an update.
StoredNote updated(const OldNote& old) {
    const auto steps = schema::migrations();
    const auto names = std::ranges::find_if(
        steps, [](std::string_view sql) { return sql.find("ADD COLUMN knownNames") != sql.npos; });
    auto db = sqlite::Connection::open(":memory:").value();
    for (auto step = steps.begin(); step != names; ++step)
        db.execute(*step).value();
    db.execute("PRAGMA user_version = " + std::to_string(names - steps.begin())).value();
    db.run("INSERT INTO sharedNote(conv, text, known, common, updatedAt, unsent) VALUES ('c', ?, ?, ?, ?, ?)",
           old.text, old.known, old.common, old.time, old.text != old.common)
        .value();
    schema::migrate(db).value();
    auto note = load(db, "c").value();
    save(db, "c", note).value();
    EXPECT_EQ(load(db, "c").value().text.names(), note.text.names());
    return note;
}

std::string text_of(const StoredNote& note) { return textop::utf16_to_string(note.text.units()); }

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

/// Both send copies until neither has anything to tell.
void exchange(StoredNote& one, StoredNote& other) {
    for (int i = 0; i < 10 && (one.unsent || other.unsent); ++i) {
        std::optional<Envelope> copies[2];
        for (auto* note : {&one, &other})
            if (note->unsent)
                copies[note == &other] = publish(Envelope::make(EnvelopeType::Note), *note);
        if (copies[0])
            take_copy(other, *copies[0]);
        if (copies[1])
            take_copy(one, *copies[1]);
    }
    EXPECT_FALSE(one.unsent || other.unsent);
    EXPECT_EQ(text_of(one), text_of(other));
}

/// Of what two wrote in one place, either may come first.
std::vector<std::string> lines_of(const StoredNote& note) {
    std::vector<std::string> lines;
    std::istringstream text(text_of(note));
    for (std::string line; std::getline(text, line);)
        lines.push_back(line);
    return lines;
}

} // namespace

/// Neither has heard of the other's new names.
TEST(StoredNotes, OfTwoWhoUpdateAreMergedWithoutDoubling) {
    const std::string list = "milk\nbread\n";
    const struct {
        OldNote ada, ben;
        std::vector<std::string> lines;
    } cases[] = {
        {{list, list, list}, {list, list, list}, {"milk", "bread"}},
        {{"milk\nbread\ntea\n", list, list}, {"bread\neggs\n", list, list}, {"bread", "tea", "eggs"}},
        {{"milk\nbread\ntea\n", list, ""}, {"bread\neggs\n", list, list}, {"bread", "tea", "eggs"}},
        // Ben was away when the others were sent the list, so his letters have other names.
        {{list, list, list}, {list, list, "milk\n"}, {"milk", "bread"}},
        {{"milk\nbread\ntea\n", list, list},
         {"milk\neggs\nbread\n", list, "milk\n"},
         {"milk", "eggs", "bread", "tea"}},
    };
    for (const auto& [ada, ben, lines] : cases) {
        auto adas = updated(ada), bens = updated(ben);
        EXPECT_EQ(text_of(adas), ada.text);
        adas.unsent = bens.unsent = true;
        exchange(adas, bens);
        EXPECT_THAT(lines_of(adas), UnorderedElementsAreArray(lines));
    }
}

/// Ada has named letters for a while, and Ben updates.
TEST(StoredNotes, TakeTheNamesThatOthersKnow) {
    const std::string list = "milk\nbread\n";
    const struct {
        std::string ben;
        std::u16string ada;
        std::vector<std::string> lines;
    } cases[] = {
        {list, u"milk\nbread\n", {"milk", "bread"}},
        {list + "tea\n", u"milk\nbread\neggs\n", {"milk", "bread", "tea", "eggs"}},
        // Whoever has other names can't know what was deleted. Rather than a new line gets lost, an old one
        // comes back.
        {list + "tea\n", u"bread\n", {"milk", "bread", "tea"}},
    };
    for (const auto& [bens, adas, lines] : cases) {
        StoredNote ada;
        write(ada, u"milk\nbread\n", {7, 1});
        publish(Envelope::make(EnvelopeType::Note), ada);
        write(ada, adas, {8, 1});
        auto ben = updated({bens, list, list});
        exchange(ada, ben);
        EXPECT_THAT(lines_of(ada), UnorderedElementsAreArray(lines));
        EXPECT_FALSE(ben.text.name_at(ben.text.units().find(u"bread")).is_made_up());
    }
}

/// All three wrote offline, and then updated.
TEST(StoredNotes, MergeWhatWasWrittenBeforeTheUpdate) {
    const struct {
        std::string before;
        std::array<std::string, 3> texts;
        std::string all;
    } cases[] = {
        {"Ann takes the camera.\nBen takes the tickets.\n",
         {"Ann takes the camera and the books.\nBen takes the tickets.\n",
          "Ann takes the camera.\nBen takes the tickets and the bags.\n",
          "Ann takes the camera.\nBen takes the tickets.\n"},
         "Ann takes the camera and the books.\nBen takes the tickets and the bags.\n"},
        {"bread\nmilk\n10 eggs\ntea\n",
         {"bread\nmilk\nrice\n10 eggs\ntea\n", "bread\n10 eggs\ntea\n",
          "bread\nmilk 2 l\n10 eggs\ntea\nsugar\n"},
         "bread\n 2 l\nrice\n10 eggs\ntea\nsugar\n"},
    };
    for (const auto& [before, texts, all] : cases) {
        std::array<StoredNote, 3> notes;
        for (std::size_t i = 0; i < notes.size(); ++i)
            notes[i] = updated({texts[i], before, before});
        for (int round = 0; round < 2; ++round)
            for (std::size_t i = 0; i < notes.size(); ++i) {
                notes[i].unsent = true;
                exchange(notes[i], notes[(i + 1) % notes.size()]);
            }
        EXPECT_EQ(text_of(notes[0]), all);
    }
}

/// Ada has written into sentences since she updated, and Ben got her copy with his older program.
TEST(StoredNotes, KeepSentencesWholeIfOneUpdatesAfterTheOther) {
    const std::string list = "Flight on Monday at 7.\n\nAnn takes the camera.\n";
    for (const std::string now : {"Flight on Monday or Tuesday at 7.\n\nAnn takes the camera.\n",
                                  "Flight on Monday at 7.\n\nAnn takes the camera and the map.\n"}) {
        auto ada = updated({list, list, list});
        write(ada, textop::string_to_utf16(now), {7, 1});
        const auto copy = publish(copy_of("", now_ms()), ada);
        auto ben = updated({now, now, list, copy.ts});
        ada.unsent = ben.unsent = true;
        exchange(ada, ben);
        EXPECT_EQ(text_of(ada), now);
    }
}

/// Ada goes on with an older copy of her account's data, and names letters as she did before.
TEST(StoredNotes, SettleAfterNamesWereUsedTwice) {
    for (const auto* later : {u"milk\neggs\n", u"eggs\nmilk\n", u"milk 2\n"}) {
        StoredNote ada, ben;
        write(ada, u"milk\n", {7, 1});
        exchange(ada, ben);
        const auto older = ada;
        LetterName next{7, 6};
        for (const auto* text : {u"milk\ntea\n", later}) {
            ada = older;
            auto again = next;
            ASSERT_TRUE(ada.text.edit(textop::diff(ada.text.units(), text), again));
            ada.unsent = true;
            exchange(ada, ben);
        }
        EXPECT_THAT(lines_of(ben), testing::Contains("tea"));
        EXPECT_THAT(text_of(ben),
                    testing::HasSubstr(later == std::u16string_view(u"milk 2\n") ? "milk 2" : "eggs"));
    }
}

TEST(StoredNotes, KeepPairsWhole) {
    const auto note = updated({"\U0001F601\U0001F600 party\n", "\U0001F600 party\n", "\U0001F600 party\n"});
    const auto op = note.told.edit_to(note.text);
    EXPECT_TRUE(op.to_json());
}

/// These don't name letters, but most say how to get from their text to the one that others know.
TEST(StoredNotes, ChangeAsTheWritersOfOlderProgramsDid) {
    StoredNote ada, ben;
    write(ada, u"milk\nbread\n", {1, 1});
    take_copy(ben, publish(copy_of("", 2), ada));
    EXPECT_FALSE(ben.unsent);
    write(ben, u"milk\nbread\ntea\n", {2, 1});

    const struct {
        std::optional<std::string> state;
        std::vector<std::string> lines;
    } cases[] = {
        {R"(["milk\n",6,-5])", {"bread", "tea", "eggs"}},
        {{}, {"milk", "bread", "tea", "eggs"}}, // Nobody knows whether they ever had milk.
    };
    for (const auto& [state, lines] : cases) {
        auto copy = copy_of("bread\neggs\n", 3);
        copy.state = state;
        auto note = ben;
        take_copy(note, copy);
        EXPECT_THAT(lines_of(note), UnorderedElementsAreArray(lines));
        EXPECT_TRUE(note.unsent);
        // Ada receives both. The eggs that each of them has named stand there once.
        auto adas = ada;
        take_copy(adas, copy);
        take_copy(adas, publish(copy_of("", 4), note));
        EXPECT_THAT(lines_of(adas), UnorderedElementsAreArray(lines));
    }
}

TEST(StoredNotes, DontGrowWithoutEndButMayGetShorter) {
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
TEST(StoredNotes, TakeATextWhoseNamesAreWrongAsOneWithout) {
    StoredNote ada, ben;
    write(ada, u"milk\n", {1, 1});
    auto copy = publish(copy_of("", 2), ada);
    copy.text = "milk and tea\n";
    write(ben, u"bread\n", {2, 1});
    take_copy(ben, copy);
    EXPECT_EQ(text_of(ben), "milk and tea\nbread\n");
}

} // namespace velmo::notes
