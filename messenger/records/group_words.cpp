/*
 * Keeps notes of what was queued for groups, and picks out the copies in the outbox that are no
 * longer wanted. A note starts without a leftAt in mark_queued(), gets one in mark_sent(), and is
 * deleted by it in forget_sent(). The other functions work on the outbox itself and look into the
 * JSON of its envelopes.
 */
#include "messenger/records/group_words.h"

#include "core/ids.h"

#include <fmt/format.h>

namespace velmo::group_words {
namespace {

/// Copies sent within this time of the first one left together. Later ones were for people who were offline.
constexpr std::int64_t in_one_go = 60'000;

// Shared by count_waiting() and forget_waiting(), so that the one counts exactly what the other
// deletes. The group is its single parameter.
constexpr std::string_view waiting =
    "FROM outbox WHERE kind = 'eph' AND CAST(envelope AS TEXT) ->> 'conv' = ? "
    "AND CAST(envelope AS TEXT) ->> 'sig' IS NOT NULL";

} // namespace

sqlite::Result<void> mark_queued(sqlite::Connection& db, const Envelope& envelope) {
    TRY(db.run("INSERT OR REPLACE INTO groupWord(conv, ts) VALUES (?, ?)", envelope.conv, envelope.ts));
    return {};
}

// An accepted copy moves leftAt forward if the previous one was at most 60 seconds earlier. With
// copies at 0, 40 and 90 seconds it ends at 90, and one at 200 no longer changes it.
sqlite::Result<void> mark_sent(sqlite::Connection& db, const OutboxEntry& copy) {
    TRY(db.run("UPDATE groupWord SET leftAt = ?1 WHERE conv = CAST(?2 AS TEXT) ->> 'conv' "
               "AND ts = CAST(?2 AS TEXT) ->> 'ts' AND coalesce(leftAt, ?1) >= ?1 - ?3",
               now_ms(), copy.envelope, in_one_go));
    return {};
}

sqlite::Result<void> forget_sent(sqlite::Connection& db, std::int64_t before) {
    // Notes that haven't been sent have no leftAt. The comparison with NULL isn't true, so they
    // stay.
    TRY(db.run("DELETE FROM groupWord WHERE leftAt < ?", before));
    return {};
}

sqlite::Result<std::int64_t> count_waiting(sqlite::Connection& db, std::string_view group) {
    return db.one<std::int64_t>(fmt::format("SELECT count(*) {}", waiting), group);
}

sqlite::Result<void> forget_waiting(sqlite::Connection& db, std::string_view group) {
    TRY(db.run(fmt::format("DELETE {}", waiting), group));
    return {};
}

sqlite::Result<void> withhold(sqlite::Connection& db, std::string_view group, const AccountId& person,
                              std::int64_t since) {
    // Signed copies of the kind 'eph' go whatever their time. Of the others, those from after the
    // given time go, except deletions, which still reach the person.
    const auto messages = TRY(db.all<std::optional<std::string>>(
        "DELETE FROM outbox WHERE \"to\" = ? AND CAST(envelope AS TEXT) ->> 'conv' = ? "
        "AND CAST(envelope AS TEXT) ->> 'sig' IS NOT NULL AND (kind = 'eph' OR "
        "(CAST(envelope AS TEXT) ->> 'type' <> ? AND CAST(envelope AS TEXT) ->> 'ts' > ?)) RETURNING msgId",
        person, group, tag_of(EnvelopeType::Delete), since));
    // A message that has no copies left in the outbox would otherwise stay queued or failed for
    // good. If copies for other people remain, its status doesn't change. Copies without a message
    // return NULL, which matches no row.
    for (const auto& message : messages)
        TRY(db.run("UPDATE message SET status = 'sent', error = NULL WHERE id = ?1 AND status IN ('queued', "
                   "'failed') "
                   "AND NOT EXISTS (SELECT 1 FROM outbox WHERE msgId = ?1)",
                   message));
    return {};
}

} // namespace velmo::group_words
