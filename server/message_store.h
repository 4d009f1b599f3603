#pragma once
#include "core/identity.h"
#include "core/json.h"
#include "server/database_queue.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

namespace velmo::server {

/// A sealed message that waits until its recipient acknowledges it.
struct StoredMessage {
    std::int64_t number = 0; ///< in the order of arrival; never used again
    AccountId to;
    AccountId from;
    std::string body; ///< base64url, as sent
    std::int64_t ts = 0;

    static sqlite::Result<StoredMessage> from_row(const sqlite::Row& row);
};

/// What became of a message that was to be stored.
struct Deposit {
    std::shared_ptr<StoredMessage>
        message; ///< null: the sender has used up the day's messages to offline people
    std::optional<std::int64_t>
        offline_today{}; ///< how many of the day's messages are used up, when this one counts
};

/// The next messages of one account.
struct Page {
    std::vector<StoredMessage> messages;
    bool last = false; ///< nothing was stored behind them when they were read
};

/// Stores messages until they are acknowledged, and counts what people leave for others who are offline.
/// All results come in the order of the calls, once they are on the disk.
class MessageStore {
public:
    static const char* const schema;
    explicit MessageStore(DatabaseQueue& database) : m_database(database) {}

    /// A limit is given if the recipient seems to be offline to the sender. The message then counts towards
    /// it.
    void deposit(StoredMessage message, std::optional<std::int64_t> offline_per_day, Done<Deposit> done);
    /// So much waits for the disk that nothing more should be taken in.
    bool is_behind() const { return m_waiting_bytes > most_waiting_bytes; }
    void next_page(AccountId account, std::int64_t after, Done<Page> done);
    void acknowledge(AccountId account, const json::Array& mids);
    /// How many messages the account has sent today to people who were offline.
    void offline_today(AccountId account, std::int64_t now, Done<std::int64_t> done);
    /// Deletes what waits for an account, and its counts.
    void forget(AccountId account, Done<bool> done);
    void drop_before(std::int64_t ts);
    /// Every stored message, without its body.
    void list(Done<std::vector<StoredMessage>> done);

private:
    static constexpr std::size_t most_waiting_bytes = 64'000'000;

    DatabaseQueue& m_database;
    std::size_t m_waiting_bytes = 0;
};

inline constexpr std::int64_t day_ms = 86'400'000;
/// Days since 1970, UTC.
std::int64_t day_of(std::int64_t ms);

} // namespace velmo::server
