#include "store/store.h"

#include "platform/tests/temporary_folder.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

#include <chrono>
#include <fstream>
#include <future>
#include <stdexcept>
#include <thread>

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
    auto foreign = folder.path() / "foreign.db";
    ASSERT_TRUE(files::replace(foreign, Bytes(5000, 'x')));
    EXPECT_TRUE(Store::open(foreign, key).error().is<StoreError::WrongKey>());
    store = Store::open(file, key).value();
    auto name = store->read([](Connection& db) { return Store::get_meta(db, "name"); }).value();
    EXPECT_EQ(text_of(name.value()), "Ada");
    EXPECT_EQ(store->cipher_info().value().second, "openssl");

    std::ifstream stored(file, std::ios::binary);
    std::string content(std::istreambuf_iterator<char>(stored), {});
    EXPECT_GT(content.size(), 4096);
    EXPECT_FALSE(content.contains("SQLite format"));
    EXPECT_FALSE(content.contains("CREATE TABLE"));
}

TEST_F(StoreTest, JoinsTransactionsOfTheSameThread) {
    // The outer body decides what to do about the inner failure; here it goes on.
    auto outer = store->write([&](Connection& db) -> Result<int> {
        TRY(add(db, "outer"));
        auto inner = store->write([&](Connection& same) -> Result<void> {
            TRY(add(same, "inner"));
            return same.execute("no such statement");
        });
        EXPECT_EQ(inner.error().as<StoreError::Sql>()->primary(), SQLITE_ERROR);
        // A read has its own snapshot, without uncommitted changes.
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

TEST_F(StoreTest, ReadAsideDoesntBlockOtherReaders) {
    auto aside = [&](Connection& db) -> Result<int> {
        auto other = std::async(std::launch::async, [&] { return store->read(count).value(); });
        EXPECT_EQ(other.wait_for(std::chrono::seconds(10)), std::future_status::ready);
        return count(db);
    };
    EXPECT_EQ(store->read_aside(aside).value(), 0);
}

TEST_F(StoreTest, UndoesAWriteThatCantBeCommittedOrIsLeftByAnException) {
    // A receipt without its message is only noticed on commit, which leaves the transaction open.
    auto dangling = store->write([](Connection& db) -> Result<void> {
        TRY(db.execute("PRAGMA defer_foreign_keys = ON"));
        return db.execute("INSERT INTO receipt VALUES ('none', 'bo', 'read', 1)");
    });
    EXPECT_EQ(dangling.error().as<StoreError::Sql>()->code, SQLITE_CONSTRAINT_FOREIGNKEY);

    auto leave = [](Connection& db) -> Result<void> {
        TRY(add(db, "left"));
        throw std::runtime_error("out of here");
    };
    EXPECT_THROW(std::ignore = store->write(leave), std::runtime_error);
    EXPECT_THROW(std::ignore =
                     store->read([](Connection&) -> Result<void> { throw std::runtime_error("again"); }),
                 std::runtime_error);

    EXPECT_TRUE(store->write([](Connection& db) { return add(db, "kept"); }));
    EXPECT_EQ(store->read(count).value(), 1);
}

TEST_F(StoreTest, TransactionsCanReturnErrorsOfTheirOwn) {
    struct Refusal {
        std::string why;
        Refusal(std::string text) : why(std::move(text)) {}         // NOLINT
        Refusal(const StoreError& error) : why(error.text()) {}     // NOLINT
        Refusal(const sqlite::Error& error) : why(error.message) {} // NOLINT
    };
    auto refuse = [](Connection& db) -> std::expected<bool, Refusal> {
        TRY(add(db, "refused"));
        return std::unexpected(Refusal("not today"));
    };
    EXPECT_EQ(store->write(refuse).error().why, "not today");
    EXPECT_EQ(store->read(count).value(), 0);
    // A failed std::expected of another type, converted to std::expected<bool>, would be true.
    auto failed = store->read([](Connection& db) { return db.one<bool>("SELECT 1 WHERE 0"); });
    EXPECT_FALSE(failed.has_value());
}

TEST_F(StoreTest, ServesManyThreadsAndProcessesAtOnce) {
    // A second store on the same file behaves like another process.
    auto other = Store::open(file, key).value();
    auto count_up = [&](Store& own, Store& seen) {
        for (int i = 0; i < 50; ++i) {
            own.write([&](Connection& db) -> Result<void> {
                   auto value = TRY(Store::get_meta(db, "sum")).value_or(Bytes{0});
                   // Allowed here because this thread holds the writer lock; otherwise another thread could
                   // take both locks in the opposite order.
                   EXPECT_TRUE(own.read(count));
                   EXPECT_TRUE(seen.read(count));
                   return Store::set_meta(db, "sum", Bytes{static_cast<std::uint8_t>(value[0] + 1)});
               })
                .value();
        }
    };
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 2; ++i) {
            threads.emplace_back([&] { count_up(*store, *other); });
            threads.emplace_back([&] { count_up(*other, *other); });
        }
    }
    auto sum = store->read([](Connection& db) { return Store::get_meta(db, "sum"); }).value();
    EXPECT_EQ(sum, Bytes{200});
}

TEST_F(StoreTest, RefusesToWriteInsideARead) {
    auto write = [&](Connection&) -> Result<void> {
        std::ignore = store->write(count);
        return {};
    };
    EXPECT_DEATH(std::ignore = store->read(write), "is_mine");
}

/// A plain database that somebody else has locked exclusively.
struct BusyTest : testing::Test {
    TemporaryFolder folder;
    Connection other = open();
    Connection reader = open();

    Connection open() {
        auto db = Connection::open(folder.path() / "plain.db").value();
        db.execute("PRAGMA journal_mode = WAL").value();
        return db;
    }
    void SetUp() override {
        reader.close();
        ASSERT_TRUE(other.execute("PRAGMA locking_mode = EXCLUSIVE; CREATE TABLE mine(n)"));
        reader = Connection::open(folder.path() / "plain.db").value();
    }
};

TEST_F(BusyTest, ReadsOnceTheOtherIsDone) {
    std::jthread release([this] {
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        other.close();
    });
    EXPECT_TRUE(transaction::begin_read(reader));
    EXPECT_TRUE(reader.in_transaction());
}

TEST_F(BusyTest, GivesUpAfterAWhile) {
    auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(transaction::begin_read(reader).error().primary(), SQLITE_BUSY);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1775));
    EXPECT_FALSE(reader.in_transaction());
}

} // namespace
} // namespace velmo
