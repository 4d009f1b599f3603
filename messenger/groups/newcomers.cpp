#include "messenger/groups/newcomers.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/group_record.h"
#include "core/ids.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/history_page.h"
#include "messenger/records/group_words.h"

#include <fmt/ranges.h>

#include <algorithm>

namespace velmo::groups {
namespace {

/// The limit for everything that waits for newcomers of one group: otherwise, others could name any number of
/// people who supposedly joined long ago.
constexpr std::int64_t most = 2000;

/// When a newcomer joined. If they had been in the group before, the user's own clock counts: the member who
/// added them again may not have known that they were removed, and then nobody was ever told that they
/// joined.
sqlite::Result<std::int64_t> arrival(sqlite::Connection& db, const ConversationRow& group,
                                     const Member& newcomer) {
    const auto gone_at = TRY(db.first<std::optional<std::int64_t>>(
        "SELECT goneAt FROM groupPerson WHERE conv = ? AND account = ?", group.id, newcomer.account));
    return std::max(newcomer.added_at.value_or(now_ms()), gone_at.value_or(std::nullopt).value_or(0));
}

/// Something that the user said or did there.
struct Word {
    SignedBytes record;
    bool has_left = false;

    static sqlite::Result<Word> from_row(const sqlite::Row& row) {
        Word word;
        TRY(row.read(0, word.record.rec));
        TRY(row.read(1, word.record.sig));
        TRY(row.read(2, word.record.spk));
        TRY(row.read(3, word.has_left));
        return word;
    }
};

/// Everything that hasn't been sent yet, and the latest of what was sent since that time.
sqlite::Result<std::vector<Word>> words_since(MessengerState& state, sqlite::Connection& db,
                                              const ConversationRow& group, std::int64_t time,
                                              std::int64_t earliest, std::int64_t most_old) {
    static const auto sql = [] {
        std::string parts;
        for (const auto& table : record_tables)
            parts +=
                fmt::format("{}SELECT {} AS ts, {} FROM {} WHERE conv = ?1 AND {} IS NOT NULL AND {} = ?2 "
                            "AND {} IN (SELECT ts FROM word)",
                            parts.empty() ? "" : " UNION ", table.ts, fmt::join(table.content, ", "),
                            table.name, table.content[0], table.content[2], table.ts);
        return "WITH old AS (SELECT ts FROM groupWord WHERE conv = ?1 AND leftAt >= ?3 AND ts >= ?4 "
               "ORDER BY ts DESC LIMIT ?5), word AS (SELECT ts FROM old UNION "
               "SELECT ts FROM groupWord WHERE conv = ?1 AND leftAt IS NULL AND ts >= ?4) "
               "SELECT rec, sig, spk, ts IN (SELECT ts FROM old) FROM (" +
               parts + ") ORDER BY ts";
    }();
    return db.all<Word>(sql, group.id, ByteView(state.identity.public_key()), time, earliest, most_old);
}

sqlite::Result<void> keep_until_online(sqlite::Connection& db, const AccountId& newcomer,
                                       const Envelope& envelope) {
    const auto json = envelope.to_json();
    OutboxEntry entry;
    entry.to = newcomer;
    entry.kind = "eph";
    entry.envelope = {json.begin(), json.end()};
    entry.created_at = now_ms();
    entry.ik = TRY(member_identity_key(db, newcomer, envelope.conv));
    return entry.insert(db);
}

sqlite::Result<void> send_again(sqlite::Connection& db, const AccountId& newcomer, const Word& word) {
    const auto& [rec, sig, spk] = word.record;
    const auto record = GroupRecord::verify(rec, sig, spk);
    if (!record)
        return {};
    auto envelope = envelope_of(*record);
    envelope.conv_kind = word_of(ChatKind::Group);
    envelope.sig = b64url(sig);
    envelope.spk = b64url(spk);
    if (word.has_left)
        return keep_until_online(db, newcomer, envelope);
    return queue_envelope(db, {newcomer}, envelope,
                          traits_of(envelope.type).message ? std::optional(envelope.id) : std::nullopt);
}

/// For messages that have failed, the user still decides whether to send them at all.
sqlite::Result<void> park_failed(sqlite::Connection& db, std::string_view group, const AccountId& newcomer) {
    TRY(db.run("UPDATE outbox SET parked = 1 WHERE \"to\" = ? AND EXISTS "
               "(SELECT 1 FROM message WHERE id = msgId AND conv = ? AND status = 'failed')",
               newcomer, group));
    return {};
}

} // namespace

sqlite::Result<void> tell_newcomers(MessengerState& state, sqlite::Connection& db,
                                    const ConversationRow& group, const Roster& before) {
    std::vector<std::pair<std::int64_t, Member>> newcomers;
    for (auto& member : TRY(load(state, db, group)))
        if (member.account != state.account() && !find(before, member.account))
            newcomers.emplace_back(TRY(arrival(db, group, member)), std::move(member));
    if (newcomers.empty())
        return {};
    const auto waiting = TRY(group_words::count_waiting(db, group.id));
    const auto most_for_each = std::max<std::int64_t>(most - waiting, 0) / std::ssize(newcomers);
    // The first to join are told first: others may have asked them for what they didn't have yet.
    std::ranges::sort(newcomers, {}, [](const auto& newcomer) { return newcomer.first; });
    for (const auto& [time, member] : newcomers) {
        const auto earliest = group.history ? 0 : member.added_at.value_or(0);
        for (const auto& word : TRY(words_since(state, db, group, time, earliest, most_for_each)))
            TRY(send_again(db, member.account, word));
        TRY(park_failed(db, group.id, member.account));
    }
    return {};
}

} // namespace velmo::groups
