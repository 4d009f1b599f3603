#include "messenger/groups/newcomers.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/group_record.h"
#include "core/ids.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/groups/history_page.h"

#include <fmt/ranges.h>

#include <algorithm>

namespace velmo::groups {
namespace {

/// Copies for others follow the first one within that time. Those that go later were for people who were
/// offline.
constexpr std::int64_t in_one_go = 60'000;
/// For all newcomers of one change together: others could name any number of people, who came long ago.
constexpr std::int64_t most = 2000;

/// When a newcomer came, by the user's clock if they were in the group before: whoever brought them in again
/// may only not have heard that they were taken out, and then nobody was ever told that they came.
sqlite::Result<std::int64_t> arrival(sqlite::Connection& db, const ConversationRow& group,
                                     const Member& newcomer) {
    const auto gone_at = TRY(db.first<std::optional<std::int64_t>>(
        "SELECT goneAt FROM groupPerson WHERE conv = ? AND account = ?", group.id, newcomer.account));
    return std::max(newcomer.added_at.value_or(now_ms()), gone_at.value_or(std::nullopt).value_or(0));
}

/// What the user said and did there that left since then, or hasn't yet.
sqlite::Result<std::vector<SignedBytes>> words_since(MessengerState& state, sqlite::Connection& db,
                                                     const ConversationRow& group, std::int64_t time,
                                                     std::int64_t earliest, std::int64_t most_words) {
    static const auto sql = [] {
        std::string parts;
        for (const auto& table : record_tables)
            parts +=
                fmt::format("{}SELECT {} AS ts, {} FROM {} WHERE conv = ?1 AND {} IS NOT NULL AND {} = ?2 "
                            "AND {} IN (SELECT ts FROM word)",
                            parts.empty() ? "" : " UNION ", table.ts, fmt::join(table.content, ", "),
                            table.name, table.content[0], table.content[2], table.ts);
        return "WITH word AS (SELECT ts FROM groupWord WHERE conv = ?1 AND coalesce(leftAt, ?3) >= ?3 "
               "AND ts >= ?4 ORDER BY ts DESC LIMIT ?5) SELECT rec, sig, spk FROM (" +
               parts + ") ORDER BY ts";
    }();
    std::vector<SignedBytes> words;
    for (auto& [rec, sig, spk] : TRY((db.all<std::tuple<Bytes, Bytes, Bytes>>(
             sql, group.id, ByteView(state.identity.public_key()), time, earliest, most_words))))
        words.push_back({.rec = std::move(rec), .sig = std::move(sig), .spk = std::move(spk)});
    return words;
}

sqlite::Result<void> send_again(sqlite::Connection& db, const AccountId& newcomer, const SignedBytes& word) {
    const auto record = GroupRecord::verify(word.rec, word.sig, word.spk);
    if (!record)
        return {};
    auto envelope = envelope_of(*record);
    envelope.conv_kind = word_of(ChatKind::Group);
    envelope.sig = b64url(word.sig);
    envelope.spk = b64url(word.spk);
    const bool is_message = envelope.type == EnvelopeType::Text || envelope.type == EnvelopeType::File;
    return queue_envelope(db, {newcomer}, envelope, is_message ? std::optional(envelope.id) : std::nullopt);
}

/// The user still decides whether what has failed goes at all.
sqlite::Result<void> park_failed(sqlite::Connection& db, std::string_view group, const AccountId& newcomer) {
    TRY(db.run("UPDATE outbox SET parked = 1 WHERE \"to\" = ? AND EXISTS "
               "(SELECT 1 FROM message WHERE id = msgId AND conv = ? AND status = 'failed')",
               newcomer, group));
    return {};
}

} // namespace

sqlite::Result<void> note_queued(sqlite::Connection& db, const Envelope& envelope) {
    TRY(db.run("INSERT OR REPLACE INTO groupWord(conv, ts) VALUES (?, ?)", envelope.conv, envelope.ts));
    return {};
}

sqlite::Result<void> note_left(sqlite::Connection& db, const OutboxEntry& copy) {
    TRY(db.run("UPDATE groupWord SET leftAt = ?1 WHERE conv = CAST(?2 AS TEXT) ->> 'conv' "
               "AND ts = CAST(?2 AS TEXT) ->> 'ts' AND coalesce(leftAt, ?1) >= ?1 - ?3",
               now_ms(), copy.envelope, in_one_go));
    return {};
}

sqlite::Result<void> forget_words(sqlite::Connection& db, std::int64_t before) {
    TRY(db.run("DELETE FROM groupWord WHERE leftAt < ?", before));
    return {};
}

sqlite::Result<void> tell_newcomers(MessengerState& state, sqlite::Connection& db,
                                    const ConversationRow& group, const Roster& before) {
    std::vector<std::pair<std::int64_t, Member>> newcomers;
    for (auto& member : TRY(load(state, db, group)))
        if (member.account != state.account() && !find(before, member.account))
            newcomers.emplace_back(TRY(arrival(db, group, member)), std::move(member));
    // Those who came first are told first: what they didn't have yet, the others may have asked them for.
    std::ranges::sort(newcomers, {}, [](const auto& newcomer) { return newcomer.first; });
    for (const auto& [time, member] : newcomers) {
        const auto earliest = group.history ? 0 : member.added_at.value_or(0);
        for (const auto& word :
             TRY(words_since(state, db, group, time, earliest, most / std::ssize(newcomers))))
            TRY(send_again(db, member.account, word));
        TRY(park_failed(db, group.id, member.account));
    }
    return {};
}

} // namespace velmo::groups
