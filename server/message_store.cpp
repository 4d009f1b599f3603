#include "server/message_store.h"

#include "core/ids.h"
#include "server/server_limits.h"

#include <charconv>

namespace velmo::server {

namespace {

constexpr std::size_t page_messages = 200;
constexpr std::size_t page_bytes = 250'000;

sqlite::Result<std::int64_t> count_of_day(sqlite::Connection& database, const AccountId& account,
                                          std::int64_t day) {
    auto count = TRY(database.first<std::int64_t>("SELECT messages FROM usage WHERE account = ? AND day = ?",
                                                  account, day));
    return count.value_or(0);
}

sqlite::Result<void> insert(sqlite::Connection& database, StoredMessage& message) {
    TRY(database.run("INSERT INTO message(recipient, sender, ts, body) VALUES (?, ?, ?, ?)", message.to,
                     message.from, message.ts, message.body));
    message.number = database.last_insert_id();
    return {};
}

sqlite::Result<Deposit> insert_for_offline(sqlite::Connection& database,
                                           const std::shared_ptr<StoredMessage>& message,
                                           std::int64_t per_day) {
    auto day = day_of(message->ts);
    auto today = TRY(count_of_day(database, message->from, day));
    if (per_day != ServerLimits::unlimited && today >= per_day)
        return Deposit{};
    TRY(database.run("INSERT INTO usage(account, day, messages) VALUES (?, ?, 1) "
                     "ON CONFLICT DO UPDATE SET messages = messages + 1",
                     message->from, day));
    TRY(insert(database, *message));
    return Deposit{.message = message, .offline_today = today + 1};
}

sqlite::Result<Page> read_page(sqlite::Connection& database, const AccountId& account, std::int64_t after) {
    Page page;
    std::size_t bytes = 0;
    while (page.messages.size() < page_messages && bytes < page_bytes) {
        auto message = TRY(database.first<StoredMessage>(
            "SELECT number, recipient, sender, ts, body FROM message WHERE recipient = ? AND number > ? "
            "ORDER BY number LIMIT 1",
            account, after));
        if (!message) {
            page.last = true;
            break;
        }
        after = message->number;
        bytes += message->body.size();
        page.messages.push_back(std::move(*message));
    }
    return page;
}

std::optional<std::int64_t> number_of(const json::Value& mid) {
    const std::string* text = mid.as_text();
    if (!text)
        return std::nullopt;
    std::int64_t number = 0;
    auto [end, error] = std::from_chars(text->data(), text->data() + text->size(), number);
    if (error != std::errc() || end != text->data() + text->size())
        return std::nullopt;
    return number;
}

} // namespace

// Messages are numbered by their arrival. AUTOINCREMENT never gives a number twice, also when its row is
// gone, and the count starts at the time in microseconds: a server whose data was deleted doesn't repeat
// itself either.
const char* const MessageStore::schema = R"(
CREATE TABLE IF NOT EXISTS message (
    number INTEGER PRIMARY KEY AUTOINCREMENT,
    recipient TEXT NOT NULL,
    sender TEXT NOT NULL,
    ts INTEGER NOT NULL,
    body TEXT NOT NULL
);
CREATE INDEX IF NOT EXISTS message_recipient ON message(recipient);
INSERT INTO sqlite_sequence(name, seq)
    SELECT 'message', unixepoch() * 1000000 WHERE NOT EXISTS (SELECT 1 FROM sqlite_sequence WHERE name = 'message');
CREATE TABLE IF NOT EXISTS usage (
    account TEXT NOT NULL,
    day INTEGER NOT NULL,
    messages INTEGER NOT NULL,
    PRIMARY KEY (account, day)
) WITHOUT ROWID;
)";

std::int64_t day_of(std::int64_t ms) { return ms / day_ms; }

sqlite::Result<StoredMessage> StoredMessage::from_row(const sqlite::Row& row) {
    StoredMessage message;
    TRY(row.read(0, message.number));
    TRY(row.read(1, message.to));
    TRY(row.read(2, message.from));
    TRY(row.read(3, message.ts));
    TRY(row.read(4, message.body));
    return message;
}

void MessageStore::deposit(StoredMessage message, std::optional<std::int64_t> offline_per_day,
                           Done<Deposit> done) {
    auto size = message.body.size();
    m_waiting_bytes += size;
    m_database.run(
        [message = std::make_shared<StoredMessage>(std::move(message)),
         offline_per_day](sqlite::Connection& database) -> sqlite::Result<Deposit> {
            if (offline_per_day)
                return insert_for_offline(database, message, *offline_per_day);
            TRY(insert(database, *message));
            return Deposit{.message = message};
        },
        [this, size, done = std::move(done)](sqlite::Result<Deposit> deposit) mutable {
            m_waiting_bytes -= size;
            done(std::move(deposit));
        });
}

void MessageStore::next_page(AccountId account, std::int64_t after, Done<Page> done) {
    m_database.run([account = std::move(account),
                    after](sqlite::Connection& database) { return read_page(database, account, after); },
                   std::move(done));
}

void MessageStore::acknowledge(AccountId account, const json::Array& mids) {
    std::vector<std::int64_t> numbers;
    for (const auto& mid : mids)
        if (auto number = number_of(mid))
            numbers.push_back(*number);
    m_database.run(
        [account = std::move(account),
         numbers = std::move(numbers)](sqlite::Connection& database) -> sqlite::Result<bool> {
            for (auto number : numbers)
                TRY(database.run("DELETE FROM message WHERE number = ? AND recipient = ?", number, account));
            return true;
        },
        [](auto&&) {});
}

void MessageStore::offline_today(AccountId account, std::int64_t now, Done<std::int64_t> done) {
    m_database.run([account = std::move(account), day = day_of(now)](
                       sqlite::Connection& database) { return count_of_day(database, account, day); },
                   std::move(done));
}

void MessageStore::forget(AccountId account, Done<bool> done) {
    m_database.run(
        [account = std::move(account)](sqlite::Connection& database) -> sqlite::Result<bool> {
            TRY(database.run("DELETE FROM message WHERE recipient = ?", account));
            TRY(database.run("DELETE FROM usage WHERE account = ?", account));
            return true;
        },
        std::move(done));
}

void MessageStore::drop_before(std::int64_t ts) {
    m_database.run(
        [ts](sqlite::Connection& database) -> sqlite::Result<bool> {
            TRY(database.run("DELETE FROM message WHERE ts < ?", ts));
            TRY(database.run("DELETE FROM usage WHERE day < ?", day_of(ts)));
            return true;
        },
        [](auto&&) {});
}

void MessageStore::list(Done<std::vector<StoredMessage>> done) {
    m_database.run(
        [](sqlite::Connection& database) {
            return database.all<StoredMessage>(
                "SELECT number, recipient, sender, ts, '' FROM message ORDER BY number");
        },
        std::move(done));
}

} // namespace velmo::server
