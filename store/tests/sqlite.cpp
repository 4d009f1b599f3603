#include "store/sqlite.h"

#include "core/log.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

namespace velmo::sqlite {
namespace {

struct Person {
    std::string name;
    std::optional<int> age;

    static Result<Person> from_row(const Row& row) {
        auto [name, age] = TRY((row.as<std::tuple<std::string, std::optional<int>>>()));
        return Person(name, age);
    }
};

struct Sqlite : testing::Test {
    Connection db = Connection::open(":memory:").value();
};

TEST_F(Sqlite, ReadsWhatWasWritten) {
    ASSERT_TRUE(db.execute(
        "CREATE TABLE person(name TEXT NOT NULL, age INTEGER); CREATE INDEX byAge ON person(age)"));
    EXPECT_EQ(db.run("INSERT INTO person VALUES (?, ?), (?, ?)", "Ada", 36, std::string("Bo"), std::nullopt),
              2);

    auto people = db.all<Person>("SELECT name, age FROM person ORDER BY name").value();
    ASSERT_EQ(people.size(), 2);
    EXPECT_EQ(people[0].name, "Ada");
    EXPECT_EQ(people[0].age, 36);
    EXPECT_EQ(people[1].age, std::nullopt);

    EXPECT_EQ(db.first<std::string>("SELECT name FROM person WHERE age = ?", 36).value(), "Ada");
    EXPECT_EQ(db.first<std::string>("SELECT name FROM person WHERE age = ?", 37).value(), std::nullopt);
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM person").value(), 2);
    EXPECT_EQ(db.one<int>("SELECT age FROM person WHERE name = 'Cy'").error().code, SQLITE_EMPTY);
}

// Only finishing the statement shows that it can't be saved.
TEST_F(Sqlite, NoticesWhenARowThatItReturnsWasNotSaved) {
    ASSERT_TRUE(db.execute("CREATE TABLE parent(id INTEGER PRIMARY KEY);"
                           "CREATE TABLE child(parent REFERENCES parent DEFERRABLE INITIALLY DEFERRED)"));
    EXPECT_EQ(db.first<int>("INSERT INTO child VALUES (1) RETURNING parent").error().primary(),
              SQLITE_CONSTRAINT);
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM child").value(), 0);
}

// An empty vector or view may be a null pointer, which SQLite treats as NULL.
TEST_F(Sqlite, KeepsEmptyValuesApartFromNull) {
    auto kinds = db.one<std::tuple<std::string, std::string, std::string>>(
        "SELECT typeof(?), typeof(?), typeof(?)", Bytes(), std::string_view(), std::optional<std::string>());
    EXPECT_EQ(kinds.value(), std::tuple("blob", "text", "null"));
    EXPECT_EQ(db.one<Bytes>("SELECT x''").value(), Bytes());
}

TEST_F(Sqlite, ReadsAValueOnlyIntoItsOwnKind) {
    EXPECT_EQ(db.one<double>("SELECT 1").value(), 1.0);
    EXPECT_EQ(db.one<bool>("SELECT 2").value(), true);
    EXPECT_EQ(db.one<std::int64_t>("SELECT 1.0").error().code, SQLITE_MISMATCH);
    EXPECT_EQ(db.one<std::int64_t>("SELECT '1'").error().code, SQLITE_MISMATCH);
    EXPECT_EQ(db.one<std::int64_t>("SELECT NULL").error().code, SQLITE_MISMATCH);
    EXPECT_EQ(db.one<std::uint32_t>("SELECT -1").error().code, SQLITE_MISMATCH);
    EXPECT_EQ(db.one<std::string>("SELECT x'61'").error().code, SQLITE_MISMATCH);
    EXPECT_EQ(db.one<std::string>("SELECT CAST(x'ff' AS TEXT)").error().code, SQLITE_MISMATCH);
    EXPECT_EQ(db.one<Bytes>("SELECT 'a'").error().code, SQLITE_MISMATCH);
    EXPECT_EQ((db.one<std::tuple<int, int>>("SELECT 1").error().code), SQLITE_RANGE);
}

TEST_F(Sqlite, RefusesWrongParametersAndSeveralStatements) {
    EXPECT_EQ(db.run("SELECT ?, ?", 1).error().code, SQLITE_RANGE);
    EXPECT_EQ(db.run("SELECT 1; SELECT 2").error().code, SQLITE_MISUSE);
    EXPECT_EQ(db.run("SELECT ?", "\xff").error().code, SQLITE_MISMATCH);
}

TEST_F(Sqlite, RunsTheSameStatementNested) {
    ASSERT_TRUE(db.execute("CREATE TABLE number(n); INSERT INTO number VALUES (1), (2), (3)"));
    const char* sql = "SELECT n FROM number ORDER BY n";
    int sum = 0;
    ASSERT_TRUE(db.each<int>(
        [&](int outer) { db.each<int>([&](int inner) { sum += outer * inner; }, sql).value(); }, sql));
    EXPECT_EQ(sum, 36);
}

TEST_F(Sqlite, UndoesATransactionWhoseBodyFails) {
    ASSERT_TRUE(db.execute("CREATE TABLE number(n UNIQUE)"));
    auto add_twice = [](Connection& inside) -> Result<std::int64_t> {
        TRY(inside.run("INSERT INTO number VALUES (1)"));
        return inside.run("INSERT INTO number VALUES (1)");
    };
    EXPECT_EQ(db.write(add_twice).error().code, SQLITE_CONSTRAINT_UNIQUE);
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM number").value(), 0);
}

// Many callers have nobody to report an error to.
TEST_F(Sqlite, LogsWhatFailsButNoValues) {
    struct Lines final : log::Sink {
        bool wants(log::Level, std::string_view) const override { return true; }
        void write(log::Level, std::string_view, std::string_view text) override { all += text; }
        std::string all;
    } lines;
    ASSERT_TRUE(db.execute("CREATE TABLE person(name UNIQUE)"));
    ASSERT_TRUE(db.run("INSERT INTO person VALUES (?)", "Ada"));
    auto& usual = log::sink();
    log::set_sink(lines);
    EXPECT_FALSE(db.run("INSERT INTO person VALUES (?)", "Ada"));
    log::set_sink(usual);
    EXPECT_EQ(lines.all, "constraint failed: INSERT INTO person VALUES (?)");
}

// A full disk makes SQLite roll everything back at once. If the body overlooks that, its second half must not
// be saved.
TEST_F(Sqlite, SavesNothingAfterATransactionWasLost) {
    ASSERT_TRUE(db.execute("CREATE TABLE number(n)"));
    auto overlook = [](Connection& inside) -> Result<void> {
        TRY(inside.run("INSERT INTO number VALUES (1)"));
        TRY(inside.run("ROLLBACK"));
        std::ignore = inside.run("INSERT INTO number VALUES (2)");
        std::ignore = inside.execute("INSERT INTO number VALUES (3)");
        return {};
    };
    EXPECT_FALSE(db.write(overlook));
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM number").value(), 0);
}

} // namespace
} // namespace velmo::sqlite
