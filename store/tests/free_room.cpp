#include "store/free_room.h"

#include "platform/tests/temporary_folder.h"
#include "store/rows.h"
#include "store/schema.h"
#include "store/store.h"

#include <gtest/gtest.h>

namespace velmo {
namespace {

using sqlite::Connection;

constexpr std::uintmax_t megabyte = 1 << 20;

struct FreeRoom : testing::Test {
    TemporaryFolder folder;
    std::filesystem::path file = folder.path() / "velmo.db";
    Secret<32> key = Secret<32>::random();

    /// Deletes it from between two small files, so that the remaining data isn't all at the start.
    static sqlite::Result<void> store_and_delete_large_file(Connection& db) {
        for (const auto& [name, size] :
             {std::pair("first", 9000), std::pair("large", 36 << 20), std::pair("last", 9000)})
            TRY(db.run("INSERT INTO fileBlock(file, idx, data) VALUES (?, 0, zeroblob(?))", name, size));
        TRY(db.run("DELETE FROM fileBlock WHERE file = 'large'"));
        return {};
    }
    std::uintmax_t size() const { return std::filesystem::file_size(file); }
};

TEST_F(FreeRoom, IsReturnedToTheDriveInSmallSteps) {
    auto store = Store::open(file, key).value();
    store->write(store_and_delete_large_file).value();
    int steps = 0;
    while (store->write(free_room::give_back_some).value())
        ++steps;
    EXPECT_GT(steps, 15);
    EXPECT_EQ(
        store->read([](Connection& db) { return db.one<std::string>("PRAGMA integrity_check"); }).value(),
        "ok");
    store.reset();
    EXPECT_LT(size(), 18 * megabyte);
    store = Store::open(file, key).value();
    EXPECT_EQ(
        store->read([](Connection& db) { return db.one<int>("SELECT sum(length(data)) FROM fileBlock"); })
            .value(),
        18'000);
}

TEST_F(FreeRoom, CanBeReturnedAlsoFromADatabaseOfAnEarlierVersion) {
    const auto found = [](Connection& db) {
        return db.all<std::string>(
            "SELECT id FROM message JOIN messageSearch ON messageSearch.rowid = message.rowid "
            "WHERE messageSearch MATCH 'hello'");
    };
    {
        auto db = Connection::open(file).value();
        db.set_key(key.view()).value();
        db.execute("PRAGMA journal_mode = WAL").value();
        schema::migrate(db).value();
        // The search refers to messages by rowid, which must stay right when earlier messages are gone.
        for (const auto* id : {"a", "b", "c"})
            MessageRow{.id = id,
                       .conv = "c",
                       .author = "",
                       .type = MessageKind::Text,
                       .text = id == std::string("c") ? "hello" : "",
                       .status = MessageStatus::Seen}
                .insert(db)
                .value();
        db.execute("DELETE FROM message WHERE id = 'a'").value();
        EXPECT_FALSE(free_room::give_back_some(db).value());
        store_and_delete_large_file(db).value();
        EXPECT_FALSE(free_room::give_back_some(db).value());
        db.run("INSERT INTO fileBlock(file, idx, data) VALUES ('kept', 0, zeroblob(?))", 3 << 20).value();
    }
    EXPECT_GT(size(), 36 * megabyte);
    auto store = Store::open(file, key).value();
    EXPECT_EQ(store->read(found).value(), std::vector<std::string>{"c"});
    EXPECT_EQ(store->read([](Connection& db) { return db.one<int>("PRAGMA auto_vacuum"); }).value(), 2);
    EXPECT_LT(std::filesystem::file_size(file.string() + "-wal"), 1 * megabyte);
    store.reset();
    EXPECT_LT(size(), 4 * megabyte);
}

} // namespace
} // namespace velmo
