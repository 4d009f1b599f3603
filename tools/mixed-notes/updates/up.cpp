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

TEST(Up, OneFirstTheOtherLater) {
    const std::string list = "Holiday in Busan\n\nFlight on Monday at 7 in the morning.\nThe hotel is near "
                             "the sea.\nAnn takes the camera.\nBen bucht den Zug.\n";
    auto cut = [&](std::string a, std::string b) {
        auto r = list;
        auto at = r.find(a);
        r.replace(at, a.size(), b);
        return r;
    };
    const std::string tuesday = cut("on Monday", "on Monday or Tuesday"),
                      map = cut("camera", "camera and the map"),
                      doubled = cut("camera.", "camera and the map. camera."),
                      key = cut("bucht den Zug", "bucht den Zug und nimmt den Koffer");
    const struct {
        const char* name;
        std::string ada;
        OldNote ben;
    } cases[] = {
        {"word in the middle", tuesday, {tuesday, tuesday, tuesday}},
        {"word in the middle, known stays", tuesday, {tuesday, tuesday, list}},
        {"before full stop", map, {map, map, map}},
        {"before full stop, old one has doubled", map, {doubled, map, map}},
        {"old one has doubled and told", map, {doubled, doubled, doubled}},
        {"end of line", key, {key, key, key}},
        {"ben never got it", tuesday, {list, list, list}},
    };
    for (auto& c : cases) {
        auto ada = updated({list, list, list});
        write(ada, textop::string_to_utf16(c.ada), 7);
        publish(Envelope::make(EnvelopeType::Note), ada);
        auto ben = updated(c.ben);
        ada.unsent = ben.unsent = true;
        exchange(ada, ben);
        std::cout << (text_of(ada) == c.ada ? "ok   " : "WRONG ") << c.name << "\n";
        if (text_of(ada) != c.ada)
            std::cout << text_of(ada) << "--\n";
    }
}
} // namespace velmo::notes

namespace velmo::notes {
namespace {
TEST(Up, NewOnes) {
    const struct {
        const char16_t *base, *ada, *ben;
    } cases[] = {
        {u"comes on Monday and looks\n", u"comes on Tuesday and looks\n",
         u"comes on Monday at 8 and looks\n"},
        {u"每个星期六早上浇水。\n", u"每个星期天早上浇水。\n", u"每个星期六晚上浇水。\n"},
        {u"the fence is old and red\n", u"the fence is new and red\n", u"the fence is old indeed and red\n"},
        {u"the fence is old and red\n", u"the gate is old and red\n", u"the fence there is old and red\n"},
        {u"the fence is old and red\n", u"the gate is old and red\n", u"the big fence is old and red\n"},
        {u"buy milk", u"buy milk and tea ", u"buy milk\neggs"},
        {u"list\n", u"list\nbutter ", u"list\nEier"},
        {u"list\n", u"list\nbutter", u"list\nEier"},
    };
    for (const auto& c : cases)
        for (bool swap : {false, true}) {
            StoredNote ada;
            write(ada, c.base, 7);
            StoredNote ben;
            take_copy(ben, publish(Envelope::make(EnvelopeType::Note), ada));
            ben.unsent = false;
            write(ada, c.ada, swap ? 8 : 90);
            write(ben, c.ben, swap ? 90 : 8);
            exchange(ada, ben);
            std::cout << text_of(ada) << "--\n";
        }
}
} // namespace
} // namespace velmo::notes

namespace velmo::notes {
namespace {
TEST(Up, WordReplaced) {
    const struct {
        const char16_t *base, *gone, *ada, *ben;
    } cases[] = {
        {u"comes on Monday and looks\n", u"comes on  and looks\n", u"comes on Tuesday and looks\n",
         u"comes on Monday at 8 and looks\n"},
        {u"the fence is old and red\n", u"the fence is  and red\n", u"the fence is green and red\n",
         u"the fence is old here and red\n"},
        {u"10 eggs\n", u"10 \n", u"10 lemons\n", u"10 eggs from the farm\n"},
    };
    for (const auto& c : cases)
        for (bool swap : {false, true}) {
            StoredNote ada;
            write(ada, c.base, 7);
            StoredNote ben;
            take_copy(ben, publish(Envelope::make(EnvelopeType::Note), ada));
            ben.unsent = false;
            write(ada, c.gone, swap ? 8 : 90);
            write(ada, c.ada, swap ? 9 : 91);
            write(ben, c.ben, swap ? 90 : 8);
            exchange(ada, ben);
            std::cout << text_of(ada) << "--\n";
        }
}
} // namespace
} // namespace velmo::notes
