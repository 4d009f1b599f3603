#include "messenger/notes/stored_note.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/hash.h"
#include "core/ids.h"
#include "core/labels.h"
#include "core/log.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/notes/live_notes.h"

#include <fmt/format.h>

namespace velmo::notes {
namespace {

std::string mark(std::string_view text) { return b64url(sha256(bytes_of(text))); }

} // namespace

sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation) {
    StoredNote note;
    const auto row = TRY((db.first<std::tuple<std::string, std::string, std::int64_t, bool>>(
        "SELECT text, common, updatedAt, unsent FROM sharedNote WHERE conv = ?", conversation)));
    if (row)
        std::tie(note.text, note.common, note.updated_at, note.unsent) = *row;
    note.readers = TRY(db.all<AccountId>(
        "SELECT peer FROM conversation WHERE id = ?1 AND peer IS NOT NULL "
        "UNION SELECT account FROM member WHERE conv = ?1 AND (?2 = 0 OR coalesce(addedAt, 0) <= ?2)",
        conversation, note.updated_at));
    return note;
}

sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note) {
    TRY(db.run("INSERT INTO sharedNote(conv, text, common, updatedAt, unsent) VALUES (?, ?, ?, ?, ?) "
               "ON CONFLICT(conv) DO UPDATE SET text = excluded.text, common = excluded.common, "
               "updatedAt = excluded.updatedAt, unsent = excluded.unsent",
               conversation, note.text, note.common, note.updated_at, note.unsent));
    return {};
}

sqlite::Result<std::optional<std::string>> pad_id(const MessengerState& state, sqlite::Connection& db,
                                                  std::string_view conversation) {
    const auto row = TRY(ConversationRow::get(db, conversation));
    if (!row || row->kind == ChatKind::Secret || row->invite || row->left)
        return std::nullopt;
    if (row->kind == ChatKind::Group)
        return b64url(sha256(bytes_of(fmt::format("{}|group|{}", labels::pad, row->id))));

    const auto contact = TRY(ContactRow::get(db, row->peer.value_or("")));
    PublicKey key;
    if (!contact || contact->ik.size() != key.size())
        return std::nullopt;
    std::ranges::copy(contact->ik, key.begin());
    const auto agreed = state.identity.agree(key);
    if (!agreed)
        return std::nullopt;
    return b64url(
        hkdf_expand(hkdf_extract(bytes_of(labels::pad), {agreed->view()}), {bytes_of(row->id)}).view());
}

sqlite::Result<void> publish(MessengerState& state, sqlite::Connection& db, std::string_view conversation,
                             StoredNote note) {
    const auto row = TRY(ConversationRow::get(db, conversation));
    if (!row)
        return {};
    auto envelope = state.envelope(EnvelopeType::Note);
    note.updated_at = envelope.ts = std::max(envelope.ts, note.updated_at + 1);
    note.unsent = false;
    TRY(save(db, conversation, note));
    TRY(remember(db, conversation, note.text));
    envelope.conv = row->id;
    envelope.text = note.text;
    envelope.target = mark(note.common);
    const auto others = TRY(recipients(db, *row));
    for (const auto& recipient : others)
        TRY(db.run("DELETE FROM outbox WHERE \"to\" = ? AND CAST(envelope AS TEXT) ->> 'type' = 'note' "
                   "AND CAST(envelope AS TEXT) ->> 'conv' = ?",
                   recipient, conversation));
    return queue_envelope(db, others, envelope);
}

sqlite::Result<void> remember(sqlite::Connection& db, std::string_view conversation, std::string_view text,
                              std::string_view writer) {
    constexpr int most = 10;
    TRY(db.run("INSERT OR REPLACE INTO noteVersion(conv, mark, text, writer, ts) VALUES (?, ?, ?, ?, ?)",
               conversation, mark(text), text, writer, now_ms()));
    TRY(db.run("DELETE FROM noteVersion WHERE conv = ?1 AND rowid NOT IN "
               "(SELECT rowid FROM noteVersion WHERE conv = ?1 ORDER BY rowid DESC LIMIT ?2)",
               conversation, most));
    return {};
}

sqlite::Result<void> forget_versions(sqlite::Connection& db, std::int64_t before) {
    TRY(db.run("DELETE FROM noteVersion WHERE ts < ?", before));
    return {};
}

sqlite::Result<std::optional<std::string>> origin(sqlite::Connection& db, const Envelope& copy,
                                                  const AccountId& writer) {
    auto text = TRY(db.first<std::string>("SELECT text FROM noteVersion WHERE conv = ? AND "
                                          "(mark = ? OR writer = ?) ORDER BY rowid DESC LIMIT 1",
                                          copy.conv, copy.target, writer));
    if (!text && is_made_of(copy, ""))
        text.emplace();
    return text;
}

void send_unsent(MessengerState& state) {
    const auto queued = state.store->write([&](sqlite::Connection& db) -> sqlite::Result<void> {
        for (const auto& conversation : TRY(db.all<std::string>("SELECT conv FROM sharedNote WHERE unsent")))
            if (!state.notes.of(conversation)) // else when it is closed
                TRY(publish(state, db, conversation, TRY(load(db, conversation))));
        return {};
    });
    if (!queued)
        log::warn("velmo_messenger::notes", "can't send a note: {}", queued.error().text());
    state.wake_outbox();
}

bool is_made_of(const Envelope& copy, std::string_view text) { return copy.target == mark(text); }

} // namespace velmo::notes
