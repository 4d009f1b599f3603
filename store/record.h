#pragma once
#include "store/sqlite.h"

#include <fmt/format.h>

#include <array>
#include <string>
#include <tuple>

namespace velmo {

/// A column of a record's table, and the field for its value.
template <typename Record, typename Field> struct Column {
    std::string_view name;
    Field Record::* field;
    bool is_key = false;
};

template <typename Record, typename Field>
constexpr Column<Record, Field> column(std::string_view name, Field Record::* field) {
    return {name, field};
}
/// A column that identifies a row. Records without one can only be inserted.
template <typename Record, typename Field>
constexpr Column<Record, Field> key_column(std::string_view name, Field Record::* field) {
    return {name, field, true};
}

/// Reads and writes whole rows of one table. A record derives from this class and names its `table` and its
/// `columns`, from which the statements are built. Each statement runs in the caller's transaction.
template <typename Self> struct Record {
    /// "SELECT ... FROM ...", to be continued by the caller; read the rows with `all<Self>`.
    static const std::string& select_sql() {
        static const auto sql = fmt::format("SELECT {} FROM \"{}\"", list(names()), Self::table);
        return sql;
    }

    /// The row with this key, if there is one.
    static sqlite::Result<std::optional<Self>> get(sqlite::Connection& db, std::string_view key_value) {
        static_assert(key_count() == 1, "ask for a row of this table by a WHERE clause of your own");
        static const auto sql = fmt::format("{} WHERE {} = ? LIMIT 1", select_sql(), keys().front());
        return db.first<Self>(sql, key_value);
    }

    /// Fails if there already is a row with this key.
    sqlite::Result<void> insert(sqlite::Connection& db) const { return write(db, insert_sql()); }

    /// Inserts the row, or replaces all values of the row with the same key, even with NULL.
    sqlite::Result<void> upsert(sqlite::Connection& db) const { return write(db, upsert_sql()); }

    static sqlite::Result<Self> from_row(const sqlite::Row& row) {
        Self record;
        sqlite::Result<void> result;
        int index = 0;
        auto read = [&](const auto& column) {
            result = row.read(index++, record.*column.field);
            return result.has_value();
        };
        bool complete =
            std::apply([&](const auto&... columns) { return (read(columns) && ...); }, Self::columns);
        if (!complete)
            return std::unexpected(std::move(result).error());
        return record;
    }

    static const std::string& insert_sql() {
        static const auto sql =
            fmt::format("INSERT INTO \"{}\" ({}) VALUES ({})", Self::table, list(names()),
                        fmt::join(std::vector<std::string_view>(names().size(), "?"), ", "));
        return sql;
    }

    static const std::string& upsert_sql() {
        static_assert(key_count() > 0, "a row without a key can't be replaced");
        static const auto sql =
            fmt::format("{} ON CONFLICT ({}) {}", insert_sql(), list(keys()), update_action());
        return sql;
    }

private:
    template <typename Visitor> static constexpr auto with_columns(Visitor visitor) {
        return std::apply(visitor, Self::columns);
    }
    static constexpr int key_count() {
        return with_columns([](const auto&... columns) { return (int{columns.is_key} + ...); });
    }
    static std::vector<std::string_view> names() {
        return with_columns([](const auto&... columns) { return std::vector{columns.name...}; });
    }
    static std::vector<std::string_view> keys() { return names_where(true); }
    static std::vector<std::string_view> names_where(bool is_key) {
        std::vector<std::string_view> found;
        auto take = [&](const auto& column) {
            if (column.is_key == is_key)
                found.push_back(column.name);
        };
        with_columns([&](const auto&... columns) { (take(columns), ...); });
        return found;
    }
    static std::string list(const std::vector<std::string_view>& names) {
        return fmt::format("\"{}\"", fmt::join(names, "\", \""));
    }
    static std::string update_action() {
        std::vector<std::string> updates;
        for (auto name : names_where(false))
            updates.push_back(fmt::format("\"{0}\" = excluded.\"{0}\"", name));
        return updates.empty() ? "DO NOTHING" : fmt::format("DO UPDATE SET {}", fmt::join(updates, ", "));
    }

    sqlite::Result<void> write(sqlite::Connection& db, const std::string& sql) const {
        const auto& self = static_cast<const Self&>(*this);
        auto run = [&](const auto&... columns) { return db.run(sql, self.*columns.field...); };
        TRY(with_columns(run));
        return {};
    }
};

} // namespace velmo
