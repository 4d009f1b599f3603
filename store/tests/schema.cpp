#include "store/schema.h"

#include "store/rows.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <gmock/gmock.h>

namespace velmo::schema {
namespace {

using sqlite::Connection;
using testing::ElementsAre;
using testing::IsEmpty;

Connection database_of_version(std::size_t version) {
    auto db = Connection::open(":memory:").value();
    for (std::size_t taken = 0; taken < version; ++taken)
        db.execute(migrations()[taken]).value();
    db.execute("PRAGMA user_version = " + std::to_string(version)).value();
    return db;
}

/// Every table, index and trigger with its current columns, except SQLite's own and those of the search.
std::vector<std::string> shape(Connection& db) {
    return db
        .all<std::string>(R"(
            SELECT type || ' ' || name || ' ' || coalesce((SELECT group_concat(name || ' ' || type || "notnull")
                                                           FROM pragma_table_xinfo(sqlite_master.name)), sql)
            FROM sqlite_master
            WHERE name NOT LIKE 'sqlite_%' AND name NOT LIKE 'messageSearch\_%' ESCAPE '\' ORDER BY 1)")
        .value();
}

TEST(Schema, MigratesEveryVersionToTheSameTables) {
    auto fresh = database_of_version(0);
    ASSERT_TRUE(migrate(fresh));
    auto expected = shape(fresh);
    auto count = [&](std::string_view type) {
        return std::ranges::count_if(expected, [&](const auto& item) { return item.starts_with(type); });
    };
    EXPECT_EQ(count("table "), 36);
    EXPECT_EQ(count("index "), 35);
    EXPECT_EQ(count("trigger "), 5);

    for (std::size_t version = 1; version <= migrations().size(); ++version) {
        auto db = database_of_version(version);
        ASSERT_TRUE(migrate(db)) << version;
        EXPECT_EQ(shape(db), expected) << version;
        EXPECT_EQ(db.one<std::size_t>("PRAGMA user_version").value(), migrations().size());
    }
}

/// Groups whose history was still being fetched when velmo was updated.
TEST(Schema, KeepsTheGapsInHistories) {
    const auto gaps = "SELECT conv || ' ' || ts || ' ' || id FROM historyGap ORDER BY conv, ts";
    const auto arrivals = "SELECT id || ' ' || arrivedAt || ' ' || arrivalHeardAt FROM conversation "
                          "WHERE arrivedAt IS NOT NULL";
    const auto step = std::ranges::find_if(
        migrations(), [](std::string_view sql) { return sql.find("CREATE TABLE historyGap") != sql.npos; });
    auto db = database_of_version(static_cast<std::size_t>(step - migrations().begin()));
    ASSERT_TRUE(db.execute("INSERT INTO conversation(id, kind, createdAt, syncCursor) VALUES "
                           "('g:new', 'group', 1, '700|@900'), ('g:both', 'group', 1, '9|a|b' || char(10) || "
                           "'5|c' || char(10) || '7|@8'), ('g:whole', 'group', 1, NULL)"));
    ASSERT_TRUE(migrate(db));
    EXPECT_THAT(db.all<std::string>(gaps).value(), ElementsAre("g:both 5 c", "g:both 9 a|b"));
    EXPECT_THAT(db.all<std::string>(arrivals).value(),
                testing::UnorderedElementsAre("g:new 700 900", "g:both 7 8"));
}

TEST(Schema, LeavesALaterVersionAsItIs) {
    for (int version : {99, -1}) {
        auto db = Connection::open(":memory:").value();
        ASSERT_TRUE(db.execute("PRAGMA user_version = " + std::to_string(version)));
        ASSERT_TRUE(migrate(db));
        EXPECT_EQ(db.one<int>("PRAGMA user_version").value(), version);
        EXPECT_THAT(shape(db), IsEmpty());
    }
}

TEST(Schema, KeepsTheLastGoodVersionWhenAStepFails) {
    auto db = database_of_version(3);
    ASSERT_TRUE(db.execute("CREATE TABLE todoList(id)"));
    auto before = shape(db);
    EXPECT_EQ(migrate(db).error().primary(), SQLITE_ERROR);
    EXPECT_EQ(db.one<int>("PRAGMA user_version").value(), 4);
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM sqlite_master WHERE name = 'todo'").value(), 0);
}

struct Search : testing::Test {
    Connection db = Connection::open(":memory:").value();
    void SetUp() override { ASSERT_TRUE(migrate(db)); }

    std::vector<std::string> bodies() {
        return db.all<std::string>("SELECT body FROM messageSearch ORDER BY rowid").value();
    }
    std::vector<std::string> found(std::string_view words) {
        return db
            .all<std::string>(
                "SELECT id FROM message JOIN messageSearch ON messageSearch.rowid = message.rowid "
                "WHERE messageSearch MATCH ?",
                words)
            .value();
    }
    void store(std::string id, MessageKind type, std::optional<std::string> text,
               std::optional<std::string> file = {}) {
        MessageRow message{.id = std::move(id),
                           .conv = "c",
                           .author = "",
                           .type = type,
                           .text = std::move(text),
                           .file_id = std::move(file),
                           .status = MessageStatus::Seen};
        message.upsert(db).value();
    }
};

TEST_F(Search, FollowsTheMessages) {
    store("a", MessageKind::Text, "Grüße aus Köln");
    store("b", MessageKind::Text, std::nullopt);
    store("c", MessageKind::System, "Ada joined");
    EXPECT_THAT(bodies(), ElementsAre("gruße aus koln ", " "));
    EXPECT_THAT(found("koln"), ElementsAre("a"));

    store("a", MessageKind::Text, "Greetings");
    store("c", MessageKind::Text, "Ada joined");
    EXPECT_THAT(found("koln"), IsEmpty());
    EXPECT_THAT(found("greetings"), ElementsAre("a"));
    EXPECT_THAT(found("ada"), ElementsAre("c"));

    ASSERT_TRUE(db.run("DELETE FROM message WHERE id = 'a'"));
    EXPECT_THAT(found("greetings"), IsEmpty());
}

/// The index lists the kinds that it takes in, so a new one needs a new step.
TEST_F(Search, IndexesEveryKindThatIsSearched) {
    for (std::uint8_t value = 0; value <= static_cast<std::uint8_t>(MessageKind::Other); ++value) {
        const auto kind = static_cast<MessageKind>(value);
        store("a", kind, "Hello");
        EXPECT_EQ(!found("hello").empty(), traits_of(kind).is_searched) << word_of(kind);
    }
}

TEST_F(Search, KnowsTheNamesOfFiles) {
    store("a", MessageKind::File, "Look", "f");
    EXPECT_THAT(bodies(), ElementsAre("look "));
    FileRow file{.id = "f",
                 .name = "holiday.jpg",
                 .mime = "",
                 .kind = FileKind::Image,
                 .sha256 = "",
                 .state = FileState::Remote};
    ASSERT_TRUE(file.insert(db));
    EXPECT_THAT(bodies(), ElementsAre("look holiday.jpg"));
    ASSERT_TRUE(db.run("UPDATE file SET name = 'beach.jpg'"));
    EXPECT_THAT(bodies(), ElementsAre("look beach.jpg"));
}

TEST(Schema, IndexesTheMessagesThatWereThereBeforeTheSearch) {
    auto db = database_of_version(2);
    ASSERT_TRUE(db.execute(R"(
        INSERT INTO file(id, name, mime, size, kind, sha256, state) VALUES ('f', 'a.jpg', '', 1, '', '', '');
        INSERT INTO message(id, conv, author, ts, type, text, fileId, status)
        VALUES ('m', 'c', '', 1, 'file', 'Look', 'f', 'seen'), ('n', 'c', '', 2, 'call', 'Missed', NULL, 'seen');
    )"));
    ASSERT_TRUE(migrate(db));
    EXPECT_THAT(db.all<std::string>("SELECT body FROM messageSearch").value(), ElementsAre("look a.jpg"));
}

TEST_F(Search, DeletingAMessageOrStickerSetDeletesItsRows) {
    store("a", MessageKind::Text, std::nullopt);
    ASSERT_TRUE(db.execute(R"(
        INSERT INTO receipt VALUES ('a', 'bo', 'read', 1);
        INSERT INTO stickerSet(id, title, createdAt, updatedAt) VALUES ('s', 'Cats', 1, 1);
        INSERT INTO sticker("set", sha, position, mime, w, h, data) VALUES ('s', 'x', 0, '', 1, 1, x'00');
        INSERT INTO stickerUse VALUES ('x', 's', 1);
        DELETE FROM message;
        DELETE FROM stickerSet;
    )"));
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM receipt").value(), 0);
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM sticker").value(), 0);
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM stickerUse").value(), 1);
}

} // namespace
} // namespace velmo::schema
