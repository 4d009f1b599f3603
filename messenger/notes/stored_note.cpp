#include "messenger/notes/stored_note.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/json.h"
#include "core/labels.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/limits.h"
#include "messenger/notes/twins.h"
#include "messenger/notes/unnamed_text.h"
#include "messenger/records/conversations.h"

#include <fmt/format.h>

namespace velmo::notes {
namespace {

/// Copies can't make a note longer than this together: otherwise, somebody could send one long copy after the
/// other until it fills the memory.
constexpr std::size_t longest_together = 2 * longest_on_server;
constexpr int most_answers = 3;
/// How much deleted text a copy may contain, in bytes.
constexpr std::size_t longest_memory = 60'000;

/// A text as it was stored. Before letters had names, only the text itself was stored.
SharedText stored_text(const std::string& text, const std::optional<std::string>& names,
                       const SharedText& before, std::int64_t time) {
    const auto units = textop::string_to_utf16(text);
    if (auto read = names ? SharedText::read(units, *names) : std::nullopt)
        return std::move(*read);
    auto named = before;
    take_unnamed(named, before, {units, textop::diff(units, before.units()), made_up_writer(text, time)});
    LetterName next{made_up_writer(text + '\0', time), 1};
    named.edit(textop::diff(named.units(), units), next); // mostly blanks
    return named;
}

/// What the writer of a copy knew. Programs that name letters don't need it, others say so.
TextOp known_before(const Envelope& copy, std::u16string_view text) {
    const auto value = json::parse(copy.state.value_or(""));
    if (auto known = value ? TextOp::from_json(*value) : std::nullopt;
        known && known->base_len() == text.size() && known->target_len() <= text.size() + longest_memory)
        return *known;
    TextOp same;
    same.retain(text.size());
    return same;
}

} // namespace

sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation) {
    const auto row = TRY((db.first<std::tuple<std::string, std::optional<std::string>, std::string,
                                              std::optional<std::string>, std::int64_t, bool>>(
        "SELECT text, names, known, knownNames, updatedAt, unsent FROM sharedNote WHERE conv = ?",
        conversation)));
    StoredNote note;
    if (!row)
        return note;
    const auto& [text, names, told, told_names, updated_at, unsent] = *row;
    note.told = stored_text(told, told_names, {}, updated_at);
    note.text = stored_text(text, names, note.told, updated_at);
    note.updated_at = conversations::credible_time(updated_at);
    note.unsent = unsent;
    return note;
}

sqlite::Result<std::optional<LetterName>> take_next_name(sqlite::Connection& db,
                                                         std::string_view conversation) {
    const auto row = TRY((db.first<std::tuple<std::int64_t, std::uint32_t>>(
        "SELECT writer, written FROM sharedNote WHERE conv = ? AND writer IS NOT NULL", conversation)));
    if (!row)
        return std::nullopt;
    TRY(db.run("UPDATE sharedNote SET writer = NULL WHERE conv = ?", conversation));
    return LetterName{static_cast<std::uint64_t>(std::get<0>(*row)), std::get<1>(*row)};
}

sqlite::Result<void> keep_next_name(sqlite::Connection& db, std::string_view conversation, LetterName next) {
    TRY(db.run("UPDATE sharedNote SET writer = ?, written = ? WHERE conv = ?",
               static_cast<std::int64_t>(next.writer), next.count, conversation));
    return {};
}

sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note) {
    TRY(db.run("INSERT INTO sharedNote(conv, text, names, known, knownNames, updatedAt, unsent) "
               "VALUES (?, ?, ?, ?, ?, ?, ?) "
               "ON CONFLICT(conv) DO UPDATE SET text = excluded.text, names = excluded.names, known = "
               "excluded.known, "
               "knownNames = excluded.knownNames, updatedAt = excluded.updatedAt, unsent = excluded.unsent",
               conversation, textop::utf16_to_string(note.text.units()), note.text.names(),
               textop::utf16_to_string(note.told.units()), note.told.names(), note.updated_at, note.unsent));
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

void remember(StoredNote& note, const SharedText& text) {
    const auto all = note.told.with_all_of(text);
    const bool is_long = all.units().size() > 2 * text.units().size() + longest_memory / 2;
    note.told = is_long ? text : all;
}

Envelope publish(Envelope copy, StoredNote& note) {
    copy.text = textop::utf16_to_string(note.text.units());
    copy.ids = {note.text.names()};
    // Programs that don't name letters only learn from this what is new here, and what was deleted.
    if (const auto known = edit_to_told(note.text, note.told).to_json())
        copy.state = json::write(*known);
    // The server only keeps short copies for people who are offline.
    constexpr std::size_t around = 1'000; // for everything else in the envelope
    auto size = copy.text->size() + copy.ids->front().size() + around;
    if (size > largest_waiting && copy.text->size() + around < largest_waiting) {
        size -= copy.ids->front().size(); // A note that was changed for years: its words will do.
        copy.ids.reset();
    }
    if (copy.state && copy.state->size() > (size > largest_waiting ? longest_memory : largest_waiting - size))
        copy.state.reset();
    copy.ts = std::max(copy.ts, note.updated_at + 1);
    remember(note, note.text);
    note.updated_at = copy.ts;
    note.unsent = false;
    return copy;
}

sqlite::Result<void> queue_copy(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                const Envelope& copy) {
    for (const auto& recipient : recipients)
        TRY(db.run("DELETE FROM outbox WHERE \"to\" = ? AND CAST(envelope AS TEXT) ->> 'type' = 'note' "
                   "AND CAST(envelope AS TEXT) ->> 'conv' = ?",
                   recipient, copy.conv));
    return queue_envelope(db, recipients, copy);
}

TextOp take_copy(StoredNote& note, const Envelope& copy) {
    const auto units = textop::string_to_utf16(*copy.text);
    const auto theirs =
        copy.ids && !copy.ids->empty() ? SharedText::read(units, copy.ids->front()) : std::nullopt;
    auto merged = note.text;
    bool unsent = note.unsent;
    if (theirs) {
        auto there = *theirs;
        reconcile(merged, there);
        const bool has_dropped = there.letters() != theirs->letters();
        merged.merge(there);
        const bool is_more = !merged.letters().without(note.text.letters()).without(there.letters()).empty();
        unsent = (unsent || is_more || has_dropped) && !merged.is_known_to(*theirs);
    }
    if (!theirs || merged.is_too_scattered()) {
        merged = note.text;
        auto known = known_before(copy, units);
        // Whoever sends the same text again after an answer doesn't take what was deleted for it.
        const bool is_same = std::exchange(note.answered, units) == units;
        if (is_same) {
            known = {};
            known.remove(units.size());
        }
        const bool lacks_something =
            take_unnamed(merged, note.told, {units, known, made_up_writer(copy.id, copy.ts)});
        // It may take the answer for something new, and answer as well, for ever.
        const bool answers = lacks_something && !is_same && note.answers < most_answers;
        note.answers += answers;
        unsent = lacks_something && (note.unsent || answers);
    }
    if (merged.units().size() > std::max({longest_together, note.text.units().size(), units.size()}))
        return {};
    note.unsent = unsent;
    const auto change = note.text.change_to(merged);
    note.text = std::move(merged);
    remember(note, theirs ? *theirs : note.text);
    note.updated_at = std::max(note.updated_at, copy.ts);
    return change;
}

} // namespace velmo::notes
