#include "store/store.h"

#include "core/log.h"
#include "platform/file_io.h"
#include "store/free_room.h"
#include "store/locked_heap.h"
#include "store/schema.h"

#include <sqlite3.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <unistd.h>

namespace velmo {
namespace {

constexpr int busy_timeout_ms = 10'000;

enum class Use { Writing, Reading };

/// Checked before SQLite gets to it: for a folder without write permission it reports a missing file, and it
/// opens a read-only file without complaint.
std::expected<void, StoreError> check_rights(const std::filesystem::path& file) {
    const auto folder = file.has_parent_path() ? file.parent_path() : ".";
    TRY(files::create_private_folder(folder));
    if (::access(folder.c_str(), W_OK | X_OK) != 0)
        return std::unexpected(FileError("write to", folder, errno));
    if (::access(file.c_str(), W_OK) != 0 && errno != ENOENT)
        return std::unexpected(FileError("write to", file, errno));
    return {};
}

/// The first read shows whether the key is right. A file that isn't a database looks the same as a wrong key.
std::expected<void, StoreError> test_key(sqlite::Connection& db) {
    auto tables = db.one<std::int64_t>("SELECT count(*) FROM sqlite_master");
    if (tables)
        return {};
    if (tables.error().primary() == SQLITE_NOTADB || tables.error().primary() == SQLITE_CORRUPT)
        return std::unexpected(StoreError::WrongKey{});
    return std::unexpected(std::move(tables).error());
}

std::expected<sqlite::Connection, StoreError> connect(const std::filesystem::path& file,
                                                      const Secret<32>& key, Use use) {
    // Takes effect if the process opens its first database here, as velmo does.
    [[maybe_unused]] static const bool locked = lock_database_memory();
    auto db = TRY(sqlite::Connection::open(file));
    db.set_busy_timeout(busy_timeout_ms);
    TRY(db.set_key(key.view()));
    TRY(test_key(db));
    // Enough cache for what a large account reads again and again. With less, reads by id take twice as long,
    // since every page that isn't cached must be decrypted.
    TRY(db.execute("PRAGMA foreign_keys = ON; PRAGMA cache_size = -16000"));
    if (use == Use::Reading)
        TRY(db.execute("PRAGMA query_only = ON"));
    return db;
}

bool passes_by_itself(const sqlite::Error& error) {
    int code = error.primary();
    return code == SQLITE_BUSY || code == SQLITE_LOCKED || code == SQLITE_PROTOCOL;
}

} // namespace

std::expected<std::unique_ptr<Store>, StoreError> Store::open(const std::filesystem::path& file,
                                                              const Secret<32>& key) {
    TRY(check_rights(file));
    auto writer = TRY(connect(file, key, Use::Writing));
    if (auto prepared = free_room::prepare(writer); !prepared)
        log::warn("velmo_store", "the database stays larger than it has to be: {}", prepared.error().message);
    // Lets readers see the last committed state while somebody writes.
    TRY(writer.execute("PRAGMA journal_mode = 'WAL'"));
    TRY(schema::migrate(writer));
    auto reader = TRY(connect(file, key, Use::Reading));
    auto reader_aside = TRY(connect(file, key, Use::Reading));
    return std::unique_ptr<Store>(
        new Store(file, std::move(writer), std::move(reader), std::move(reader_aside)));
}

Store::Store(std::filesystem::path path, sqlite::Connection writer, sqlite::Connection reader,
             sqlite::Connection reader_aside)
    : m_path(std::move(path)), m_writer(std::move(writer)), m_reader_aside{std::move(reader_aside)},
      m_reader{std::move(reader)} {}

sqlite::Result<std::optional<Bytes>> Store::get_meta(sqlite::Connection& db, std::string_view key) {
    return db.first<Bytes>("SELECT value FROM meta WHERE key = ?", key);
}

sqlite::Result<void> Store::set_meta(sqlite::Connection& db, std::string_view key, ByteView value) {
    TRY(db.run(
        "INSERT INTO meta(key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value",
        key, value));
    return {};
}

std::expected<std::pair<std::string, std::string>, StoreError> Store::cipher_info() {
    return read([](sqlite::Connection& db) -> sqlite::Result<std::pair<std::string, std::string>> {
        auto version = TRY(db.one<std::string>("PRAGMA cipher_version"));
        return std::pair(std::move(version), TRY(db.one<std::string>("PRAGMA cipher_provider")));
    });
}

transaction::Timer::~Timer() {
    using namespace std::chrono;
    constexpr auto long_for_others = milliseconds(100);
    const auto took = duration_cast<milliseconds>(steady_clock::now() - m_began);
    if (took > long_for_others)
        log::warn("velmo_store", "{}:{} kept the database for {} ms", m_caller.file_name(), m_caller.line(),
                  took.count());
}

sqlite::Result<void> transaction::begin_read(sqlite::Connection& db) {
    // "BEGIN" alone doesn't take a snapshot yet; the first read does.
    auto begin = [&]() -> sqlite::Result<void> {
        TRY(db.run("BEGIN"));
        TRY(db.one<std::int64_t>("SELECT count(*) FROM sqlite_master"));
        return {};
    };
    constexpr int retries = 40;
    for (int attempt = 0;; ++attempt) {
        auto begun = begin();
        if (begun)
            return {};
        db.rollback();
        if (attempt == retries || !passes_by_itself(begun.error()))
            return begun;
        std::this_thread::sleep_for(std::chrono::milliseconds(std::min(5 * (attempt + 1), 50)));
    }
}

} // namespace velmo
