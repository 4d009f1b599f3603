#include "messenger/notes/stored_note.h"
#include "store/schema.h"

#include <gtest/gtest.h>

#include <algorithm>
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
};

/// The same note after an update.
StoredNote updated(const OldNote& old) {
    const auto steps = schema::migrations();
    const auto names = std::ranges::find_if(
        steps, [](std::string_view sql) { return sql.find("CREATE TABLE toldNote") != sql.npos; });
    auto db = sqlite::Connection::open(":memory:").value();
    for (auto step = steps.begin(); step != names; ++step)
        db.execute(*step).value();
    db.execute("PRAGMA user_version = " + std::to_string(names - steps.begin())).value();
    db.run("INSERT INTO sharedNote(conv, text, known, common, updatedAt, unsent) VALUES ('c', ?, ?, ?, 1, ?)",
           old.text, old.known, old.common, old.text != old.common)
        .value();
    schema::migrate(db).value();
    auto note = load(db, "c").value();
    save(db, "c", note).value();
    EXPECT_EQ(load(db, "c").value().text.names(), note.text.names());
    return note;
}

std::string text_of(const StoredNote& note) { return textop::utf16_to_string(note.text.units()); }

void write(StoredNote& note, std::u16string_view text, std::uint64_t writer) {
    LetterName next{writer, 1};
    ASSERT_TRUE(note.text.edit(textop::diff(note.text.units(), text), next));
    note.unsent = true;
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
        write(ada, u"milk\nbread\n", 7);
        publish(Envelope::make(EnvelopeType::Note), ada);
        write(ada, adas, 8);
        auto ben = updated({bens, list, list});
        exchange(ada, ben);
        EXPECT_THAT(lines_of(ada), UnorderedElementsAreArray(lines));
        EXPECT_FALSE(ben.text.name_at(ben.text.units().find(u"bread")).is_made_up());
    }
}

/// Ada goes on with an older copy of her account's data, and names letters as she did before.
TEST(StoredNotes, SettleAfterNamesWereUsedTwice) {
    for (const auto* later : {u"milk\neggs\n", u"eggs\nmilk\n", u"milk 2\n"}) {
        StoredNote ada, ben;
        write(ada, u"milk\n", 7);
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
    const auto op = note.told.back()->edit_to(note.text);
    EXPECT_TRUE(op && op->to_json());
}

} // namespace velmo::notes
