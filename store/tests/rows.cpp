#include "store/rows.h"

#include "store/schema.h"

#include <gtest/gtest.h>
#include <sqlite3.h>

namespace velmo {
namespace {

struct Rows : testing::Test {
    sqlite::Connection db = sqlite::Connection::open(":memory:").value();
    void SetUp() override { ASSERT_TRUE(schema::migrate(db)); }
};

/// Gives every column a different value, so that two swapped columns are noticed.
template <typename Row> Row filled() {
    Row row;
    int next = 1;
    auto fill = [&next]<typename Field>(Field& field) {
        auto set = [&next]<typename Value>(Value& value) {
            if constexpr (std::same_as<Value, bool>)
                value = true;
            else if constexpr (std::constructible_from<Value, std::string>)
                value = Value(std::to_string(next++)); // for a kind or state: a word of a later version
            else if constexpr (std::same_as<Value, Bytes>)
                value = Bytes{static_cast<std::uint8_t>(next++)};
            else
                value = static_cast<Value>(next++);
        };
        if constexpr (requires { field.emplace(); })
            set(field.emplace());
        else
            set(field);
    };
    std::apply([&](const auto&... columns) { (fill(row.*columns.field), ...); }, Row::columns);
    return row;
}

template <typename Row> bool same(const Row& a, const Row& b) {
    return std::apply([&](const auto&... columns) { return ((a.*columns.field == b.*columns.field) && ...); },
                      Row::columns);
}

template <typename Row> struct EveryRow : Rows {};
using RowTypes = testing::Types<ContactRow, KnownPeerRow, ConversationRow, MemberRow, MessageRow,
                                MessageEditRow, TombstoneRow, ReactionRow, ReceiptRow, FileRow, OutboxEntry,
                                DeferredRow, PollRow, PollVoteRow, ProfilePhotoRow>;
TYPED_TEST_SUITE(EveryRow, RowTypes);

TYPED_TEST(EveryRow, ComesBackAsItWasStored) {
    ASSERT_TRUE(this->db.execute("PRAGMA foreign_keys = OFF"));
    // The table begins with the record's columns, in the record's order. Those after them have other writers.
    auto columns =
        this->db.template all<std::string>("SELECT name FROM pragma_table_info(?)", TypeParam::table).value();
    auto names = std::apply(
        [](const auto&... column) { return std::vector<std::string>{std::string(column.name)...}; },
        TypeParam::columns);
    ASSERT_GE(columns.size(), names.size());
    columns.resize(names.size());
    EXPECT_EQ(columns, names);

    auto row = filled<TypeParam>();
    ASSERT_TRUE(row.insert(this->db));
    auto stored = this->db.template all<TypeParam>(TypeParam::select_sql()).value();
    ASSERT_EQ(stored.size(), 1);
    EXPECT_TRUE(same(stored[0], row));
}

TEST_F(Rows, ReplacesTheRowWithTheSameKey) {
    EXPECT_EQ(
        ProfilePhotoRow::upsert_sql(),
        R"(INSERT INTO "profilePhoto" ("account", "photoId", "data", "updatedAt") VALUES (?, ?, ?, ?) )"
        R"(ON CONFLICT ("account") DO UPDATE SET "photoId" = excluded."photoId", "data" = excluded."data", )"
        R"("updatedAt" = excluded."updatedAt")");

    auto chat = ConversationRow::make("g:1", ChatKind::Group, std::nullopt, 5);
    chat.title = "Old";
    ASSERT_TRUE(chat.upsert(db));
    chat.title = std::nullopt;
    ASSERT_TRUE(chat.upsert(db));
    auto stored = ConversationRow::get(db, "g:1").value();
    ASSERT_TRUE(stored);
    EXPECT_EQ(stored->title, std::nullopt);
    EXPECT_TRUE(stored->history);
    EXPECT_EQ(ConversationRow::get(db, "g:2").value(), std::nullopt);

    ReactionRow thumb{.msg = "m", .author = "a", .emoji = "👍"};
    EXPECT_TRUE(thumb.upsert(db));
    EXPECT_TRUE(thumb.upsert(db));
    EXPECT_EQ(db.one<int>("SELECT count(*) FROM reaction").value(), 1);
}

TEST_F(Rows, ReadsAFileOnlyWhenItIsComplete) {
    FileRow file{.id = "f",
                 .name = "n",
                 .mime = "m",
                 .size = 5,
                 .kind = FileKind::File,
                 .sha256 = "",
                 .state = FileState::Complete};
    ASSERT_TRUE(file.insert(db));
    ASSERT_TRUE(db.execute("INSERT INTO fileBlock VALUES ('f', 1, x'0405'), ('f', 0, x'0102')"));
    EXPECT_EQ(FileRow::read_content(db, "f").value(), std::nullopt);
    ASSERT_TRUE(db.execute("UPDATE fileBlock SET data = x'010203' WHERE idx = 0"));
    EXPECT_EQ(FileRow::read_content(db, "f").value(), (Bytes{1, 2, 3, 4, 5}));
    EXPECT_EQ(FileRow::read_content(db, "g").value(), std::nullopt);
}

TEST(DisplayName, PrefersAnAliasThatIsntBlank) {
    EXPECT_EQ(display_name("Ada", std::nullopt), "Ada");
    EXPECT_EQ(display_name("Ada", " \t"), "Ada");
    EXPECT_EQ(display_name("Ada", " Mum "), "Mum");
}

} // namespace
} // namespace velmo
