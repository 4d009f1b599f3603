/*
 * Runs one message workload on an encrypted Store and on plain SQLite and prints both results with
 * their ratio. For each kind, measure_apart() forks a child in which measure() fills a database,
 * reopens it and times single writes, reads, pages and searches. The figures return through a
 * pipe, and the parent waits for them, so the two runs don't compete with each other.
 */
#include "store/store.h"

#include "platform/tests/temporary_folder.h"
#include "store/rows.h"
#include "store/schema.h"

#include <fmt/format.h>

#include <chrono>
#include <cmath>
#include <random>
#include <sys/wait.h>
#include <unistd.h>

/// What encryption costs: the same work on an account's store and on plain SQLite with the same tables.
namespace velmo {
namespace {

// The labels in run() spell this number out and have to change with it.
constexpr int message_count = 100'000;
constexpr std::string_view chat = "d:ada:bo";

/// A database without encryption, with the same interface as a Store.
class PlainStore {
public:
    explicit PlainStore(const std::filesystem::path& file) : m_writer(open(file)), m_reader(open(file)) {}

    auto write(auto&& body) { return m_writer.write(body); }
    auto read(auto&& body) {
        transaction::begin_read(m_reader).value();
        sqlite::RollbackAtEnd rollback(m_reader);
        return body(m_reader);
    }

private:
    static sqlite::Connection open(const std::filesystem::path& file) {
        auto db = sqlite::Connection::open(file).value();
        // The negative size means 16,000 KiB instead of pages. It applies to one connection, so
        // the reader and the writer each need it.
        db.execute("PRAGMA journal_mode = WAL; PRAGMA cache_size = -16000").value();
        schema::migrate(db).value();
        return db;
    }

    sqlite::Connection m_writer;
    sqlite::Connection m_reader;
};

double seconds(auto&& work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

/// How many times per second the work gets done, measured for about a second.
double rate(auto&& work) {
    int done = 0;
    auto start = std::chrono::steady_clock::now();
    std::chrono::duration<double> passed{};
    // Dividing by the time really passed keeps slow work correct: three runs of 0.4 s end after
    // 1.2 s and give 2.5 a second.
    do {
        work(done++);
        passed = std::chrono::steady_clock::now() - start;
    } while (passed.count() < 1);
    return done / passed.count();
}

/// About ten words from a vocabulary in which few are common and many are rare, as in any language.
std::string sentence(std::mt19937& random) {
    std::uniform_real_distribution<double> unit(0, 1);
    std::string text;
    // The fourth power favours low numbers: 0.5 gives w1250, so half of the words lie below that,
    // and one in ten is w0 or w1.
    for (int word = 0; word < 10; ++word)
        text += fmt::format("w{} ", static_cast<int>(20'000 * std::pow(unit(random), 4)));
    return text;
}

// The padded number lets measure() rebuild the id of any message, and timestamps a minute apart
// give a clear order.
MessageRow message(int number, std::mt19937& random) {
    return {.id = fmt::format("message-{:08}", number),
            .conv = std::string(chat),
            .author = number % 2 ? "bo" : "",
            .ts = 1'700'000'000'000 + number * 60'000LL,
            .type = MessageKind::Text,
            .text = sentence(random),
            .status = MessageStatus::Seen};
}

// Crosses the pipe as raw bytes, so it may only hold plain values, no strings or pointers.
struct Measures {
    double insert_seconds, open_ms, writes, reads, pages, searches;
};

template <typename Open> Measures measure(Open open) {
    Measures result{};
    auto store = open();
    // The fixed seed fills both databases with the same texts.
    std::mt19937 random(1);
    result.insert_seconds = seconds([&] {
        for (int next = 0; next < message_count;) {
            store
                ->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
                    // Moves `next` on by 100 in each transaction, so message_count should remain a
                    // multiple of 100.
                    for (int end = next + 100; next < end; ++next)
                        TRY(message(next, random).insert(db));
                    return {};
                })
                .value();
        }
    });
    // Closing the store empties SQLite's own caches before the opening is timed; the system may
    // still have the file in memory.
    store.reset();

    auto newest = [&](sqlite::Connection& db) {
        static const auto sql =
            MessageRow::select_sql() + " WHERE conv = ? ORDER BY ts DESC, id DESC LIMIT 50";
        return db.all<MessageRow>(sql, chat);
    };
    result.open_ms = 1000 * seconds([&] {
                         // The first page is included because SQLite puts off some of its work
                         // until the first query.
                         store = open();
                         store->read(newest).value();
                     });

    // One message per transaction, so each pays for its own commit. The ids go on from
    // message-00100000 and don't collide with the existing ones.
    result.writes = rate([&](int number) {
        store
            ->write(
                [&](sqlite::Connection& db) { return message(message_count + number, random).insert(db); })
            .value();
    });
    result.reads = rate([&](int) {
        // Only ids from the initial filling are drawn, so the message exists and the second
        // value() succeeds.
        auto id = fmt::format("message-{:08}", random() % message_count);
        store->read([&](sqlite::Connection& db) { return MessageRow::get(db, id); }).value().value();
    });
    result.pages = rate([&](int) { store->read(newest).value(); });
    result.searches = rate([&](int number) {
        // Goes round from w100 to w1099, which skips the most frequent words.
        auto word = fmt::format("\"w{}\"", 100 + number % 1000);
        store
            ->read([&](sqlite::Connection& db) {
                return db.all<std::int64_t>("SELECT rowid FROM messageSearch WHERE messageSearch MATCH ? "
                                            "ORDER BY rowid DESC LIMIT 50",
                                            word);
            })
            .value();
    });
    return result;
}

void print(const char* what, double encrypted, double plain, bool more_is_better) {
    // Above 1, encryption is slower: 500 against 1000 writes a second give 2.00, and 3 against 2
    // seconds give 1.50.
    double cost = more_is_better ? plain / encrypted : encrypted / plain;
    fmt::print("{:44}{:>12.{}f}{:>12.{}f}{:>8.2f}\n", what, encrypted, encrypted < 100 ? 1 : 0, plain,
               plain < 100 ? 1 : 0, cost);
}

/// Runs in a separate process: SQLite's memory settings apply to a whole process, and they differ here.
template <typename Open> Measures measure_apart(Open open) {
    int ends[2];
    VERIFY(::pipe(ends) == 0);
    // The child leaves with _exit(), which skips the destructors of objects copied from the parent
    // and doesn't flush its output buffers again.
    if (::fork() == 0) {
        auto measures = measure(open);
        VERIFY(::write(ends[1], &measures, sizeof measures) == sizeof measures);
        ::_exit(0);
    }
    ::close(ends[1]);
    Measures measures{};
    // As the parent has closed its writing end, a child that dies early makes this read return 0
    // and fail the check instead of blocking forever.
    VERIFY(::read(ends[0], &measures, sizeof measures) == sizeof measures);
    ::wait(nullptr);
    return measures;
}

void run() {
    TemporaryFolder folder;
    // measure() opens the store twice, so the key has to be the same for both.
    auto key = Secret<32>::random();
    auto plain = measure_apart([&] { return std::make_unique<PlainStore>(folder.path() / "plain.db"); });
    auto encrypted = measure_apart([&] { return Store::open(folder.path() / "velmo.db", key).value(); });

    fmt::print("{:44}{:>12}{:>12}{:>8}\n", "", "encrypted", "plain", "cost");
    print("write transactions a second, each on the disk", encrypted.writes, plain.writes, true);
    print("messages read by id, a second", encrypted.reads, plain.reads, true);
    print("pages of 50 messages read, a second", encrypted.pages, plain.pages, true);
    print("words searched in 100,000 messages, a second", encrypted.searches, plain.searches, true);
    print("inserting 100,000 messages, seconds", encrypted.insert_seconds, plain.insert_seconds, false);
    print("opening with 100,000 messages, milliseconds", encrypted.open_ms, plain.open_ms, false);
}

} // namespace
} // namespace velmo

int main() { velmo::run(); }
