#pragma once
#include "core/secret.h"
#include "core/verify.h"
#include "store/reentrant_lock.h"
#include "store/sqlite.h"
#include "store/store_error.h"

#include <chrono>
#include <functional>
#include <source_location>

namespace velmo {

/// What a transaction's body gives back: a std::expected whose error can hold what the database reports.
template <typename Body>
concept TransactionBody = std::invocable<Body, sqlite::Connection&> &&
                          requires { typename std::invoke_result_t<Body, sqlite::Connection&>::error_type; };

/// An account's encrypted database. Any thread may use it.
///
///     auto name = TRY(store.read([](sqlite::Connection& db) { return Store::get_meta(db, "name"); }));
///
/// A transaction belongs to its thread: a coroutine must not be suspended inside a body. One that keeps the
/// others waiting for long is named in the log.
class Store {
public:
    /// Opens the database, or makes it with its folder when there is none, and brings it up to date.
    static std::expected<std::unique_ptr<Store>, StoreError> open(const std::filesystem::path& file,
                                                                  const Secret<32>& key);

    /// Runs the body in a write transaction: kept when it returns a value, undone when it returns an error.
    /// Inside another write of this thread it becomes a part of that one. May not begin inside a read.
    ///
    /// The result is the body's, with a StoreError in the place of a sqlite::Error. A body may also have an
    /// error type of its own that takes a StoreError.
    template <TransactionBody Body>
    auto write(Body&& body, std::source_location caller = std::source_location::current());

    /// Runs the body on one unchanging view of what was last committed. Waits for no write. Inside a write it
    /// doesn't see that write's own changes: there, use the connection that the write's body was given.
    template <TransactionBody Body>
    auto read(Body&& body, std::source_location caller = std::source_location::current()) {
        return read_with(m_reader, std::forward<Body>(body), caller);
    }
    /// As read, for what takes longer than a few milliseconds, such as a search: nobody who reads in the
    /// ordinary way waits for it.
    template <TransactionBody Body>
    auto read_aside(Body&& body, std::source_location caller = std::source_location::current()) {
        VERIFY(m_reader_aside.lock.is_mine() || !m_reader.lock.is_mine());
        return read_with(m_reader_aside, std::forward<Body>(body), caller);
    }

    const std::filesystem::path& path() const { return m_path; }

    /// Settings and other small values, each under its name.
    static sqlite::Result<std::optional<Bytes>> get_meta(sqlite::Connection& db, std::string_view key);
    static sqlite::Result<void> set_meta(sqlite::Connection& db, std::string_view key, ByteView value);

    /// Version and provider of the encryption, for reports.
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
    // A thread that wants several takes them in this order.
    ReentrantLock m_writer_lock;
    sqlite::Connection m_writer;
    Reader m_reader_aside;
    Reader m_reader;
};

namespace transaction {

/// Logs where a transaction stands in the source when it took more than 100 ms.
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

/// Begins to read. Another process that cleans up the log can be in the way for a moment.
sqlite::Result<void> begin_read(sqlite::Connection& db);

template <typename Value, typename Error>
using Outcome =
    std::expected<Value, std::conditional_t<std::constructible_from<Error, StoreError>, Error, StoreError>>;

/// Spelt out because a std::expected<bool, ...> would turn a foreign one into "true".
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
    // Two threads that take the locks in opposite orders would wait for each other for ever.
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
    sqlite::RollbackAtEnd rollback(db);
    return transaction::outcome(std::invoke(body, db));
}

} // namespace velmo
