#include "store/sqlite.h"

#include "core/fold.h"
#include "core/log.h"
#include "core/secret.h"
#include "core/text.h"

#include <fmt/format.h>
#include <sqlite3.h>

#include <algorithm>
#include <unordered_map>

namespace velmo::sqlite {

/// A compiled statement with its text.
struct Compiled {
    std::string sql;
    sqlite3_stmt* statement = nullptr;
    std::uint64_t last_used = 0;
    bool in_use = true;
    bool kept = false;

    ~Compiled() { sqlite3_finalize(statement); }
};

struct Connection::State {
    sqlite3* database = nullptr;
    std::unordered_map<std::string_view, std::unique_ptr<Compiled>> statements;
    std::uint64_t uses = 0;
    bool writing = false;

    State() = default;
    State(const State&) = delete;
    State& operator=(const State&) = delete;
    ~State() {
        statements.clear();
        sqlite3_close_v2(database);
    }

    Error error(int code) const {
        int primary = code & 0xff;
        bool by_system = primary == SQLITE_IOERR || primary == SQLITE_CANTOPEN;
        return {code, sqlite3_errmsg(database), by_system ? sqlite3_system_errno(database) : 0};
    }
    Result<void> check(int code) const {
        if (code != SQLITE_OK)
            return std::unexpected(error(code));
        return {};
    }

    /// After some errors, such as a full disk, SQLite rolls a transaction back by itself. Any later statement
    /// of the same body would then be saved on its own, as part of something that failed.
    Result<void> check_transaction() const {
        if (writing && sqlite3_get_autocommit(database))
            return std::unexpected(Error(SQLITE_ABORT_ROLLBACK, "the transaction has already been undone"));
        return {};
    }

    Result<Compiled*> statement(std::string_view sql);
    Result<std::unique_ptr<Compiled>> compile(std::string_view sql);
    void drop_oldest();
    void give_back(Compiled* compiled);
};

namespace {

constexpr std::size_t statements_kept = 256;

/// `search_words(text)` in SQL: what the search's index holds of a text.
void search_words(sqlite3_context* context, int, sqlite3_value** values) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(values[0]));
    if (!text)
        return;
    const auto words = text::fold_words({text, static_cast<std::size_t>(sqlite3_value_bytes(values[0]))});
    sqlite3_result_text64(context, words.data(), words.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

bool is_blank(std::string_view text) { return text.find_first_not_of(" \t\r\n;") == text.npos; }

} // namespace

Result<std::unique_ptr<Compiled>> Connection::State::compile(std::string_view sql) {
    auto compiled = std::make_unique<Compiled>(std::string(sql));
    const char* rest = nullptr;
    TRY(check(sqlite3_prepare_v3(database, compiled->sql.c_str(), static_cast<int>(sql.size() + 1),
                                 SQLITE_PREPARE_PERSISTENT, &compiled->statement, &rest)));
    if (!compiled->statement || !is_blank(rest))
        return std::unexpected(Error(SQLITE_MISUSE, "not exactly one statement"));
    return compiled;
}

/// Returns a statement that is ready to run. If it is already running further up the stack, it is compiled a
/// second time.
Result<Compiled*> Connection::State::statement(std::string_view sql) {
    auto known = statements.find(sql);
    if (known != statements.end() && !known->second->in_use) {
        known->second->in_use = true;
        known->second->last_used = ++uses;
        return known->second.get();
    }
    auto compiled = TRY(compile(sql));
    if (known != statements.end())
        return compiled.release();
    if (statements.size() >= statements_kept)
        drop_oldest();
    compiled->kept = true;
    compiled->last_used = ++uses;
    auto* kept = compiled.get();
    statements.emplace(kept->sql, std::move(compiled));
    return kept;
}

void Connection::State::drop_oldest() {
    auto age = [](const auto& entry) {
        return entry.second->in_use ? ~std::uint64_t{} : entry.second->last_used;
    };
    auto oldest = std::ranges::min_element(statements, {}, age);
    if (!oldest->second->in_use)
        statements.erase(oldest);
}

void Connection::State::give_back(Compiled* compiled) {
    if (!compiled->kept) {
        delete compiled;
        return;
    }
    sqlite3_reset(compiled->statement);
    sqlite3_clear_bindings(compiled->statement);
    compiled->in_use = false;
}

Connection::Connection(std::unique_ptr<State> state) : m_state(std::move(state)) {}
Connection::Connection(Connection&&) noexcept = default;
Connection& Connection::operator=(Connection&&) noexcept = default;
Connection::~Connection() = default;

Result<Connection> Connection::open(const std::filesystem::path& file) {
    auto state = std::make_unique<State>();
    int code = sqlite3_open_v2(file.c_str(), &state->database,
                               SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX |
                                   SQLITE_OPEN_URI | SQLITE_OPEN_EXRESCODE,
                               nullptr);
    if (code == SQLITE_OK)
        code = sqlite3_create_function(state->database, "search_words", 1,
                                       SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_INNOCUOUS, nullptr,
                                       search_words, nullptr, nullptr);
    if (code == SQLITE_OK)
        return Connection(std::move(state));
    return std::unexpected(state->error(code));
}

void Connection::close() { m_state.reset(); }

Result<void> Connection::set_key(std::span<const std::uint8_t, 32> key) {
    // In this form the key is used as it is; plain bytes would be treated as a passphrase.
    constexpr std::string_view digits = "0123456789abcdef";
    Secret<67> text;
    auto* next = text.data();
    *next++ = 'x';
    *next++ = '\'';
    for (auto byte : key) {
        *next++ = digits[byte >> 4];
        *next++ = digits[byte & 15];
    }
    *next = '\'';
    return m_state->check(sqlite3_key_v2(m_state->database, "main", text.data(), text.size()));
}

void Connection::set_busy_timeout(int milliseconds) { sqlite3_busy_timeout(m_state->database, milliseconds); }

Result<void> Connection::execute(const std::string& script) {
    TRY(m_state->check_transaction());
    return m_state->check(sqlite3_exec(m_state->database, script.c_str(), nullptr, nullptr, nullptr));
}

std::int64_t Connection::last_insert_id() const { return sqlite3_last_insert_rowid(m_state->database); }
std::int64_t Connection::changes() const { return sqlite3_changes64(m_state->database); }
bool Connection::in_transaction() const { return !sqlite3_get_autocommit(m_state->database); }
bool Connection::is_writing() const { return m_state->writing; }

Result<void> Connection::begin_write() {
    TRY(run("BEGIN IMMEDIATE"));
    m_state->writing = true;
    return {};
}

Result<void> Connection::commit() {
    TRY(run("COMMIT"));
    m_state->writing = false;
    return {};
}

void Connection::rollback() {
    m_state->writing = false;
    // Report the error that led here, not the one of the rollback.
    if (in_transaction())
        std::ignore = run("ROLLBACK");
}

Result<Statement> Statement::prepare(Connection::State& connection, std::string_view sql,
                                     int parameter_count) {
    TRY(connection.check_transaction());
    Statement statement(connection, *TRY(connection.statement(sql)));
    int expected = sqlite3_bind_parameter_count(statement.m_compiled->statement);
    if (expected != parameter_count)
        return std::unexpected(Error(SQLITE_RANGE, fmt::format("{} parameters for a statement that takes {}",
                                                               parameter_count, expected)));
    return statement;
}

Statement::Statement(Connection::State& connection, Compiled& compiled)
    : m_connection(&connection), m_compiled(&compiled) {}

Statement::Statement(Statement&& other) noexcept
    : m_connection(other.m_connection), m_compiled(std::exchange(other.m_compiled, nullptr)) {}

Statement::~Statement() {
    if (m_compiled)
        m_connection->give_back(m_compiled);
}

Result<void> Statement::bound(int code) const { return m_connection->check(code); }

Result<void> Statement::bind(int index, std::nullopt_t) {
    return bound(sqlite3_bind_null(m_compiled->statement, index));
}

Result<void> Statement::bind(int index, std::int64_t value) {
    return bound(sqlite3_bind_int64(m_compiled->statement, index, value));
}

Result<void> Statement::bind(int index, double value) {
    return bound(sqlite3_bind_double(m_compiled->statement, index, value));
}

// An empty view may be a null pointer, which SQLite would treat as NULL.
Result<void> Statement::bind(int index, std::string_view value) {
    if (!text::is_valid_utf8(value))
        return std::unexpected(Error(SQLITE_MISMATCH, fmt::format("parameter {} isn't valid UTF-8", index)));
    return bound(sqlite3_bind_text64(m_compiled->statement, index, value.empty() ? "" : value.data(),
                                     value.size(), SQLITE_STATIC, SQLITE_UTF8));
}

Result<void> Statement::bind(int index, ByteView value) {
    return bound(sqlite3_bind_blob64(m_compiled->statement, index,
                                     value.empty() ? static_cast<const void*>("") : value.data(),
                                     value.size(), SQLITE_STATIC));
}

Result<bool> Statement::step() {
    int code = sqlite3_step(m_compiled->statement);
    if (code == SQLITE_ROW || code == SQLITE_DONE)
        return code == SQLITE_ROW;
    auto error = m_connection->error(code);
    // Logged here because many callers have nobody to report it to. The statement contains no values, but
    // SQLite's message might, so it is left out.
    if (error.primary() != SQLITE_BUSY)
        log::warn("velmo_store", "{}: {}", sqlite3_errstr(code), m_compiled->sql);
    return std::unexpected(std::move(error));
}

Result<void> Statement::finish() {
    if (sqlite3_stmt_readonly(m_compiled->statement))
        return {};
    while (TRY(step())) {
    }
    return {};
}

Row Statement::row() const { return Row(m_compiled->statement); }

Error no_rows() { return {SQLITE_EMPTY, "the statement gave no row"}; }

namespace {

std::string_view kind_name(int type) {
    switch (type) {
    case SQLITE_INTEGER:
        return "a whole number";
    case SQLITE_FLOAT:
        return "a real number";
    case SQLITE_TEXT:
        return "a text";
    case SQLITE_BLOB:
        return "bytes";
    default:
        return "NULL";
    }
}

} // namespace

bool Row::is_null(int column) const {
    return column < sqlite3_data_count(m_statement) &&
           sqlite3_column_type(m_statement, column) == SQLITE_NULL;
}

Error Row::mismatch(int column, std::string_view found) const {
    int count = sqlite3_data_count(m_statement);
    if (column >= count)
        return {SQLITE_RANGE, fmt::format("column {} of a row with {}", column, count)};
    return {SQLITE_MISMATCH, fmt::format("column {} ({}) can't be read from {}", column,
                                         sqlite3_column_name(m_statement, column), found)};
}

/// SQLite would silently convert a value of another type.
Result<void> Row::expect(int column, int type) const {
    int found =
        column < sqlite3_data_count(m_statement) ? sqlite3_column_type(m_statement, column) : SQLITE_NULL;
    if (found != type) [[unlikely]]
        return std::unexpected(mismatch(column, kind_name(found)));
    return {};
}

Result<void> Row::read(int column, std::int64_t& into) const {
    TRY(expect(column, SQLITE_INTEGER));
    into = sqlite3_column_int64(m_statement, column);
    return {};
}

Result<void> Row::read(int column, bool& into) const {
    TRY(expect(column, SQLITE_INTEGER));
    into = sqlite3_column_int64(m_statement, column) != 0;
    return {};
}

Result<void> Row::read(int column, double& into) const {
    if (sqlite3_column_type(m_statement, column) != SQLITE_INTEGER)
        TRY(expect(column, SQLITE_FLOAT));
    into = sqlite3_column_double(m_statement, column);
    return {};
}

Result<void> Row::read(int column, std::string_view& into) const {
    TRY(expect(column, SQLITE_TEXT));
    const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(m_statement, column));
    into = {text, static_cast<std::size_t>(sqlite3_column_bytes(m_statement, column))};
    if (!text::is_valid_utf8(into)) [[unlikely]]
        return std::unexpected(mismatch(column, "a text that isn't valid UTF-8"));
    return {};
}

Result<void> Row::read(int column, ByteView& into) const {
    TRY(expect(column, SQLITE_BLOB));
    const auto* bytes = static_cast<const std::uint8_t*>(sqlite3_column_blob(m_statement, column));
    into = {bytes, static_cast<std::size_t>(sqlite3_column_bytes(m_statement, column))};
    return {};
}

Result<void> Row::read(int column, std::string& into) const {
    std::string_view text;
    TRY(read(column, text));
    into = text;
    return {};
}

Result<void> Row::read(int column, Bytes& into) const {
    ByteView bytes;
    TRY(read(column, bytes));
    into.assign(bytes.begin(), bytes.end());
    return {};
}

} // namespace velmo::sqlite
