#include "messenger/records/group_words.h"

#include "core/ids.h"

#include <fmt/format.h>

namespace velmo::group_words {
namespace {

/// Copies sent within this time of the first one left together. Later ones were for people who were offline.
constexpr std::int64_t in_one_go = 60'000;

constexpr std::string_view waiting =
    "FROM outbox WHERE kind = 'eph' AND CAST(envelope AS TEXT) ->> 'conv' = ? "
    "AND CAST(envelope AS TEXT) ->> 'sig' IS NOT NULL";

} // namespace

sqlite::Result<void> note_queued(sqlite::Connection& db, const Envelope& envelope) {
    TRY(db.run("INSERT OR REPLACE INTO groupWord(conv, ts) VALUES (?, ?)", envelope.conv, envelope.ts));
    return {};
}

sqlite::Result<void> note_sent(sqlite::Connection& db, const OutboxEntry& copy) {
    TRY(db.run("UPDATE groupWord SET leftAt = ?1 WHERE conv = CAST(?2 AS TEXT) ->> 'conv' "
               "AND ts = CAST(?2 AS TEXT) ->> 'ts' AND coalesce(leftAt, ?1) >= ?1 - ?3",
               now_ms(), copy.envelope, in_one_go));
    return {};
}

sqlite::Result<void> forget_sent(sqlite::Connection& db, std::int64_t before) {
    TRY(db.run("DELETE FROM groupWord WHERE leftAt < ?", before));
    return {};
}

sqlite::Result<std::int64_t> count_waiting(sqlite::Connection& db, std::string_view group) {
    return db.one<std::int64_t>(fmt::format("SELECT count(*) {}", waiting), group);
}

sqlite::Result<void> forget_waiting(sqlite::Connection& db, std::string_view group,
                                    const std::optional<AccountId>& person) {
    TRY(person ? db.run(fmt::format("DELETE {} AND \"to\" = ?", waiting), group, *person)
               : db.run(fmt::format("DELETE {}", waiting), group));
    return {};
}

} // namespace velmo::group_words
