#include "store/store.h"

#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <fstream>
#include <future>

namespace velmo {
namespace {

using sqlite::Connection;
using sqlite::Result;

struct StoreTest : testing::Test {
    TemporaryFolder folder;
    std::filesystem::path file = folder.path() / "account" / "velmo.db";
    Secret<32> key = Secret<32>::random();
    std::unique_ptr<Store> store = Store::open(file, key).value();

    static Result<int> count(Connection& db) { return db.one<int>("SELECT count(*) FROM meta"); }
    static Result<void> add(Connection& db, std::string_view name) {
        return Store::set_meta(db, name, bytes_of(""));
    }
};

TEST_F(StoreTest, OpensOnlyWithItsKey) {
    ASSERT_TRUE(store->write([](Connection& db) { return Store::set_meta(db, "name", bytes_of("Ada")); }));
    store.reset();

    EXPECT_TRUE(Store::open(file, Secret<32>::random()).error().is<StoreError::WrongKey>());
    store = Store::open(file, key).value();
    auto name = store->read([](Connection& db) { return Store::get_meta(db, "name"); }).value();
    EXPECT_EQ(text_of(name.value()), "Ada");

    std::ifstream stored(file, std::ios::binary);
    std::string content(std::istreambuf_iterator<char>(stored), {});
    EXPECT_GT(content.size(), 4096);
    EXPECT_FALSE(content.contains("SQLite format"));
    EXPECT_FALSE(content.contains("CREATE TABLE"));
}

TEST_F(StoreTest, JoinsTransactionsOfTheSameThread) {
    // The inner failure is the outer body's to judge: here it goes on.
    auto outer = store->write([&](Connection& db) -> Result<int> {
        TRY(add(db, "outer"));
        auto inner = store->write([&](Connection& same) -> Result<void> {
            TRY(add(same, "inner"));
            return same.execute("no such statement");
        });
        EXPECT_EQ(inner.error().as<StoreError::Sql>()->primary(), SQLITE_ERROR);
        // A read has its own view, without what isn't committed yet.
        EXPECT_EQ(store->read(count).value(), 0);
        return count(db);
    });
    EXPECT_EQ(outer.value(), 2);
    EXPECT_EQ(store->read(count).value(), 2);
}

TEST_F(StoreTest, ReadsOneUnchangingView) {
    store
        ->read([&](Connection& db) -> Result<void> {
            EXPECT_EQ(count(db).value(), 0);
            std::async([&] {
                EXPECT_TRUE(store->write([](Connection& other) { return add(other, "new"); }));
            }).get();
            EXPECT_EQ(count(db).value(), 0);
            EXPECT_EQ(store->read(count).value(), 0);
            EXPECT_EQ(add(db, "read").error().primary(), SQLITE_READONLY);
            return {};
        })
        .value();
    EXPECT_EQ(store->read(count).value(), 1);
}

} // namespace
} // namespace velmo
