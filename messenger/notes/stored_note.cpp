#include "messenger/notes/stored_note.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/labels.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"

#include <fmt/format.h>

namespace velmo::notes {
namespace {

std::string mark(std::string_view text) { return b64url(sha256(bytes_of(text))); }

} // namespace

sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation) {
    StoredNote note;
    const auto row = TRY((db.first<std::tuple<std::string, std::string, std::int64_t>>(
        "SELECT text, common, updatedAt FROM sharedNote WHERE conv = ?", conversation)));
    if (row)
        std::tie(note.text, note.common, note.updated_at) = *row;
    return note;
}

sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note) {
    TRY(db.run("INSERT INTO sharedNote(conv, text, common, updatedAt) VALUES (?, ?, ?, ?) ON CONFLICT(conv) "
               "DO UPDATE SET text = excluded.text, common = excluded.common, updatedAt = excluded.updatedAt",
               conversation, note.text, note.common, note.updated_at));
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

sqlite::Result<void> queue_copy(MessengerState& state, sqlite::Connection& db,
                                const std::string& conversation, const std::string& text,
                                std::string_view before) {
    const auto row = TRY(ConversationRow::get(db, conversation));
    if (!row)
        return {};
    TRY(db.run("DELETE FROM outbox WHERE CAST(envelope AS TEXT) ->> 'type' = 'note' "
               "AND CAST(envelope AS TEXT) ->> 'conv' = ?",
               conversation));
    auto envelope = state.envelope(EnvelopeType::Note);
    envelope.conv = conversation;
    envelope.text = text;
    envelope.target = mark(before);
    return queue_envelope(db, TRY(recipients(db, *row)), envelope);
}

bool is_made_of(const Envelope& copy, std::string_view text) { return copy.target == mark(text); }

} // namespace velmo::notes
