#pragma once
#include "core/at_end.h"
#include "core/secret.h"
#include "core/verify.h"
#include "store/reentrant_lock.h"
#include "store/sqlite.h"
#include "store/store_error.h"

#include <chrono>
#include <functional>
#include <source_location>

namespace velmo {

/// The result of a transaction's body: a std::expected whose error can hold a database error.
template <typename Body>
concept TransactionBody = std::invocable<Body, sqlite::Connection&> &&
                          requires { typename std::invoke_result_t<Body, sqlite::Connection&>::error_type; };

/// An account's encrypted database. Can be used from any thread.
///
///     auto name = TRY(store.read([](sqlite::Connection& db) { return Store::get_meta(db, "name"); }));
///
/// A transaction belongs to its thread, so a coroutine must not be suspended inside a body. Transactions that
/// keep others waiting for long are logged.
class Store {
public:
    /// Opens the database and migrates it if necessary. If there is none, creates it along with its folder.
    static std::expected<std::unique_ptr<Store>, StoreError> open(const std::filesystem::path& file,
                                                                  const Secret<32>& key);

    /// Runs the body in a write transaction, which is committed if the body returns a value and rolled back
    /// if it returns an error. Inside another write of the same thread it becomes part of that one. Must not
    /// start inside a read.
    ///
    /// The result is the body's, with any sqlite::Error converted to a StoreError. A body can also use an
    /// error type of its own that can be constructed from a StoreError.
    template <TransactionBody Body>
    auto write(Body&& body, std::source_location caller = std::source_location::current());

    /// Runs the body on an unchanging snapshot of what was last committed, without waiting for writes. Inside
    /// a write it doesn't see that write's own changes; use the connection passed to the write's body for
    /// those.
    template <TransactionBody Body>
    auto read(Body&& body, std::source_location caller = std::source_location::current()) {
        return read_with(m_reader, std::forward<Body>(body), caller);
    }
    /// Like read(), for work that takes longer than a few milliseconds, such as a search: it doesn't hold up
    /// ordinary readers.
    template <TransactionBody Body>
    auto read_aside(Body&& body, std::source_location caller = std::source_location::current()) {
        VERIFY(m_reader_aside.lock.is_mine() || !m_reader.lock.is_mine());
        return read_with(m_reader_aside, std::forward<Body>(body), caller);
    }

    const std::filesystem::path& path() const { return m_path; }

    /// Settings and other small values, stored by name.
    static sqlite::Result<std::optional<Bytes>> get_meta(sqlite::Connection& db, std::string_view key);
    static sqlite::Result<void> set_meta(sqlite::Connection& db, std::string_view key, ByteView value);

    /// The version and provider of the encryption, for reports.
    std::expected<std::pair<std::string, std::string>, StoreError> cipher_info();

private:
    struct Reader {
        sqlite::Connection connection;
        ReentrantLock lock{};
    };
    Store(std::filesystem::path path, sqlite::Connection writer, sqlite::Connection reader,
          sqlite::Connection reader_aside);
    template <TransactionBody Body>
    auto read_with(Reader& reader, Body&& body, const std::source_location& caller);

    std::filesystem::path m_path;
    // A thread that needs several of these locks takes them in this order.
    ReentrantLock m_writer_lock;
    sqlite::Connection m_writer;
    Reader m_reader_aside;
    Reader m_reader;
};

namespace transaction {

/// Logs the source location of a transaction that took more than 100 ms.
class Timer {
public:
    explicit Timer(const std::source_location& caller) : m_caller(caller) {}
    Timer(const Timer&) = delete;
    Timer& operator=(const Timer&) = delete;
    ~Timer();

private:
    std::source_location m_caller;
    std::chrono::steady_clock::time_point m_began = std::chrono::steady_clock::now();
};

/// Starts a read transaction. Another process that is cleaning up the log can get in the way for a moment.
sqlite::Result<void> begin_read(sqlite::Connection& db);

template <typename Value, typename Error>
using Outcome =
    std::expected<Value, std::conditional_t<std::constructible_from<Error, StoreError>, Error, StoreError>>;

/// Spelt out because a std::expected<bool, ...> would convert a std::expected of another type to "true".
template <typename Value, typename Error>
Outcome<Value, Error> outcome(std::expected<Value, Error>&& result) {
    if (!result)
        return Outcome<Value, Error>(std::unexpect, std::move(result).error());
    if constexpr (std::is_void_v<Value>)
        return {};
    else
        return Outcome<Value, Error>(std::in_place, std::move(result).value());
}

} // namespace transaction

template <TransactionBody Body> auto Store::write(Body&& body, std::source_location caller) {
    // Two threads that take the locks in opposite orders would wait for each other forever.
    VERIFY(m_writer_lock.is_mine() || !(m_reader.lock.is_mine() || m_reader_aside.lock.is_mine()));
    std::scoped_lock hold(m_writer_lock);
    const transaction::Timer timer(caller);
    return transaction::outcome(m_writer.write(std::forward<Body>(body)));
}

template <TransactionBody Body>
auto Store::read_with(Reader& reader, Body&& body, const std::source_location& caller) {
    std::scoped_lock hold(reader.lock);
    const transaction::Timer timer(caller);
    auto& db = reader.connection;
    if (db.in_transaction())
        return transaction::outcome(std::invoke(body, db));
    using Outcome = decltype(transaction::outcome(std::invoke(body, db)));
    if (auto begun = transaction::begin_read(db); !begun)
        return Outcome(std::unexpect, std::move(begun).error());
    const AtEnd roll_back([&db] { db.rollback(); });
    return transaction::outcome(std::invoke(body, db));
}

} // namespace velmo
