#pragma once
#include "core/at_end.h"
#include "core/bytes.h"
#include "core/try.h"

#include <concepts>
#include <expected>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>
#include <vector>

struct sqlite3_stmt;

/// SQLite with C++ types, for plain and encrypted databases. It knows nothing about velmo's tables or rules.
///
///     auto db = TRY(sqlite::Connection::open("people.db"));
///     TRY(db.run("INSERT INTO person(name, age) VALUES (?, ?)", name, 42));
///     auto oldest = TRY(db.first<std::tuple<std::string, int>>("SELECT name, max(age) FROM person"));
///
/// Always pass values as parameters, never inside the text of a statement, which is logged if it fails.
namespace velmo::sqlite {

struct Error {
    int code = 0; ///< SQLite's extended result code, named in <sqlite3.h>
    std::string message;
    int system = 0; ///< errno, if the system failed to open, read or write something

    /// The result code without its details: SQLITE_IOERR for SQLITE_IOERR_FSYNC.
    int primary() const { return code & 0xff; }
};

template <typename T> using Result = std::expected<T, Error>;

template <typename T>
concept WholeNumber = std::integral<T> && !std::same_as<T, bool>;

/// A caller's type that is stored as text.
template <typename T>
concept Textual = std::constructible_from<T, std::string> && requires(const T& value) {
    { value.text() } -> std::convertible_to<std::string_view>;
};

/// One row of a result, valid until the next one is read.
///
/// Values aren't converted: text is read from text, whole numbers from whole numbers, doubles also from whole
/// numbers, and NULL only into optionals. Anything else gives the error SQLITE_MISMATCH, and a missing column
/// SQLITE_RANGE.
class Row {
public:
    explicit Row(sqlite3_stmt* statement) : m_statement(statement) {}

    Result<void> read(int column, std::int64_t& into) const;
    Result<void> read(int column, bool& into) const;
    Result<void> read(int column, double& into) const;
    Result<void> read(int column, std::string& into) const;
    Result<void> read(int column, Bytes& into) const;
    /// These two point into the row itself and are valid only as long as it is.
    Result<void> read(int column, std::string_view& into) const;
    Result<void> read(int column, ByteView& into) const;

    template <WholeNumber Number> Result<void> read(int column, Number& into) const {
        std::int64_t value = 0;
        TRY(read(column, value));
        if (!std::in_range<Number>(value))
            return std::unexpected(mismatch(column, "a number out of range"));
        into = static_cast<Number>(value);
        return {};
    }

    template <Textual T> Result<void> read(int column, T& into) const {
        std::string text;
        TRY(read(column, text));
        into = T(std::move(text));
        return {};
    }

    template <typename T> Result<void> read(int column, std::optional<T>& into) const {
        if (is_null(column)) {
            into.reset();
            return {};
        }
        return read(column, into.emplace());
    }

    /// The row as a single value (its first column), as a tuple, or as a record with a static `from_row`.
    template <typename T> Result<T> as() const {
        if constexpr (requires { T::from_row(*this); }) {
            return T::from_row(*this);
        } else {
            T value{};
            TRY(read_whole(value));
            return value;
        }
    }

private:
    template <typename T> Result<void> read_whole(T& into) const { return read(0, into); }
    template <typename... T> Result<void> read_whole(std::tuple<T...>& into) const {
        Result<void> result;
        auto read_one = [&, column = 0](auto& value) mutable {
            result = read(column++, value);
            return result.has_value();
        };
        std::apply([&](auto&... values) { (read_one(values) && ...); }, into);
        return result;
    }

    Result<void> expect(int column, int type) const;
    bool is_null(int column) const;
    Error mismatch(int column, std::string_view found) const;

    sqlite3_stmt* m_statement;
};

class Statement;
struct Compiled;

/// An open database, to be used by one thread at a time.
///
/// Parameters can be texts (valid UTF-8), byte lists, whole numbers, flags (stored as 0 and 1), doubles, and
/// optionals of these (NULL if empty).
class Connection {
public:
    static Result<Connection> open(const std::filesystem::path& file);
    Connection(Connection&&) noexcept;
    Connection& operator=(Connection&&) noexcept;
    ~Connection();

    /// Closes the database. The last connection also merges the log into the file. Don't use the connection
    /// afterwards.
    void close();

    /// Sets the raw key of an encrypted database. Must come before everything else. Whether the key is right
    /// only shows at the first read.
    Result<void> set_key(std::span<const std::uint8_t, 32> key);
    /// How long a statement waits for another connection's lock before it fails with SQLITE_BUSY.
    void set_busy_timeout(int milliseconds);

    /// Runs several statements in order, all without parameters.
    Result<void> execute(const std::string& script);

    /// Runs a statement and returns how many rows it inserted, changed or deleted.
    template <typename... Parameters>
    Result<std::int64_t> run(std::string_view sql, const Parameters&... parameters);

    /// The first row, if there is one.
    template <typename T, typename... Parameters>
    Result<std::optional<T>> first(std::string_view sql, const Parameters&... parameters);

    /// The first row of a statement that always has one, such as a count. If there is none, the error is
    /// SQLITE_EMPTY.
    template <typename T, typename... Parameters>
    Result<T> one(std::string_view sql, const Parameters&... parameters);

    template <typename T, typename... Parameters>
    Result<std::vector<T>> all(std::string_view sql, const Parameters&... parameters);

    /// Passes each row to the visitor, which can take a std::string_view or ByteView to avoid a copy.
    template <typename T, std::invocable<T> Visitor, typename... Parameters>
    Result<void> each(Visitor&& visitor, std::string_view sql, const Parameters&... parameters);

    /// Runs the body in a write transaction, which is committed if the body returns a value and rolled back
    /// if it returns an error. Inside another transaction, it becomes part of that.
    template <std::invocable<Connection&> Body> std::invoke_result_t<Body, Connection&> write(Body&& body);

    /// Rolls back the open transaction, if there is one.
    void rollback();

    std::int64_t last_insert_id() const;
    bool in_transaction() const;

private:
    friend class Statement;
    struct State;
    explicit Connection(std::unique_ptr<State> state);

    template <typename... Parameters>
    Result<Statement> start(std::string_view sql, const Parameters&... parameters);
    std::int64_t changes() const;
    bool is_writing() const;
    Result<void> begin_write();
    Result<void> commit();

    std::unique_ptr<State> m_state;
};

/// A compiled statement while it runs. Afterwards the connection keeps it for the next use of the same text.
class Statement {
public:
    static Result<Statement> prepare(Connection::State& connection, std::string_view sql,
                                     int parameter_count);
    Statement(Statement&&) noexcept;
    Statement& operator=(Statement&&) = delete;
    ~Statement();

    /// Parameters are numbered from 1. Texts and bytes aren't copied, so they must outlive the statement.
    Result<void> bind(int index, std::nullopt_t);
    Result<void> bind(int index, std::int64_t value);
    Result<void> bind(int index, double value);
    Result<void> bind(int index, std::string_view value);
    Result<void> bind(int index, ByteView value);
    Result<void> bind(int index, bool value) { return bind(index, std::int64_t{value}); }
    Result<void> bind(int index, const char* value) { return bind(index, std::string_view(value)); }
    template <WholeNumber Number> Result<void> bind(int index, Number value) {
        static_assert(sizeof(Number) < sizeof(std::int64_t) || std::signed_integral<Number>,
                      "SQLite has no unsigned 64-bit numbers: say how a large one is to be stored");
        return bind(index, std::int64_t{value});
    }
    template <Textual T> Result<void> bind(int index, const T& value) { return bind(index, value.text()); }
    template <typename T> Result<void> bind(int index, const std::optional<T>& value) {
        return value ? bind(index, *value) : bind(index, std::nullopt);
    }

    /// Moves to the next row; returns false after the last one.
    Result<bool> step();
    /// Runs a statement that changes the database to its end, where its changes are saved or fail to be.
    Result<void> finish();
    Row row() const;

private:
    Statement(Connection::State& connection, Compiled& compiled);
    Result<void> bound(int code) const;

    Connection::State* m_connection;
    Compiled* m_compiled;
};

Error no_rows();

template <typename... Parameters>
Result<Statement> Connection::start(std::string_view sql, const Parameters&... parameters) {
    auto statement = TRY(Statement::prepare(*m_state, sql, sizeof...(Parameters)));
    Result<void> bound;
    int index = 0;
    std::ignore = ((bound = statement.bind(++index, parameters)).has_value() && ...);
    if (!bound)
        return std::unexpected(std::move(bound).error());
    return statement;
}

template <typename... Parameters>
Result<std::int64_t> Connection::run(std::string_view sql, const Parameters&... parameters) {
    auto statement = TRY(start(sql, parameters...));
    while (TRY(statement.step())) {
    }
    return changes();
}

template <typename T, typename... Parameters>
Result<std::optional<T>> Connection::first(std::string_view sql, const Parameters&... parameters) {
    static_assert(!std::same_as<T, std::string_view> && !std::same_as<T, ByteView>,
                  "the row is gone by then");
    auto statement = TRY(start(sql, parameters...));
    if (!TRY(statement.step()))
        return std::optional<T>();
    std::optional<T> value = TRY(statement.row().template as<T>());
    TRY(statement.finish());
    return value;
}

template <typename T, typename... Parameters>
Result<T> Connection::one(std::string_view sql, const Parameters&... parameters) {
    auto value = TRY(first<T>(sql, parameters...));
    if (!value)
        return std::unexpected(no_rows());
    return std::move(*value);
}

template <typename T, typename... Parameters>
Result<std::vector<T>> Connection::all(std::string_view sql, const Parameters&... parameters) {
    static_assert(!std::same_as<T, std::string_view> && !std::same_as<T, ByteView>,
                  "the rows are gone by then");
    std::vector<T> rows;
    TRY(each<T>([&](T&& row) { rows.push_back(std::move(row)); }, sql, parameters...));
    return rows;
}

template <typename T, std::invocable<T> Visitor, typename... Parameters>
Result<void> Connection::each(Visitor&& visitor, std::string_view sql, const Parameters&... parameters) {
    auto statement = TRY(start(sql, parameters...));
    while (TRY(statement.step()))
        visitor(TRY(statement.row().template as<T>()));
    return {};
}

template <std::invocable<Connection&> Body>
std::invoke_result_t<Body, Connection&> Connection::write(Body&& body) {
    using Outcome = std::invoke_result_t<Body, Connection&>;
    if (is_writing())
        return body(*this);
    if (auto begun = begin_write(); !begun)
        return Outcome(std::unexpect, std::move(begun).error());
    const AtEnd roll_back([this] { rollback(); });
    Outcome outcome = body(*this);
    if (!outcome)
        return outcome;
    if (auto committed = commit(); !committed)
        return Outcome(std::unexpect, std::move(committed).error());
    return outcome;
}

} // namespace velmo::sqlite
