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
#include "messenger/notes/words.h"
#include "messenger/records/conversations.h"

#include <fmt/format.h>

namespace velmo::notes {
namespace {

/// How much deleted text a copy may contain, in bytes.
constexpr std::size_t longest_memory = 60'000;
/// Once people have deleted something in so many places, it is forgotten what was deleted before.
constexpr std::size_t most_deleted = 120;
/// Names that take less room than this, in bytes, aren't worth forgetting anything.
constexpr std::size_t fewest_names = 2'000;

/// Makes a text read exactly like another one.
void take_over(SharedText& text, std::u16string_view units, std::int64_t time) {
    LetterName next{made_up_writer(text.names(), time), 1};
    text.edit(textop::diff(text.units(), units), next);
}

/// A text as it was stored. Before letters had names, only the text itself was stored.
SharedText stored_text(const std::string& text, const std::optional<std::string>& names,
                       const SharedText& before, std::int64_t time) {
    const auto units = textop::string_to_utf16(text);
    if (auto read = names ? SharedText::read(units, *names) : std::nullopt)
        return std::move(*read);
    auto named = before;
    take_unnamed(named, before, {units, textop::diff(units, before.units()), made_up_writer(text, time)});
    take_over(named, units, time); // mostly blanks
    return named;
}

/// What the writer of a copy knew. Programs that name letters don't need it, others say so.
TextOp known_before(const Envelope& copy, std::u16string_view text) {
    const auto value = json::parse(copy.state.value_or(""));
    if (auto known = value ? TextOp::from_json(*value) : std::nullopt;
        known && known->base_len() == text.size() && known->target_len() <= text.size() + longest_memory)
        return *known;
    return textop::diff(text, text);
}

} // namespace

sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation) {
    const auto row = TRY((db.first<std::tuple<std::string, std::optional<std::string>, std::string,
                                              std::optional<std::string>, std::int64_t, bool, bool>>(
        "SELECT text, names, known, knownNames, updatedAt, unsent, answered FROM "
        "sharedNote WHERE conv = ?",
        conversation)));
    StoredNote note;
    if (!row)
        return note;
    const auto& [text, names, told, told_names, updated_at, unsent, is_answered] = *row;
    note.told = stored_text(told, told_names, {}, updated_at);
    note.text = stored_text(text, names, note.told, updated_at);
    note.updated_at = conversations::credible_time(updated_at);
    note.unsent = unsent;
    note.is_answered = is_answered;
    return note;
}

sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note) {
    TRY(db.run("INSERT OR REPLACE INTO sharedNote(conv, text, names, known, knownNames, updatedAt, unsent, "
               "answered) VALUES (?, ?, ?, ?, ?, ?, ?, ?)",
               conversation, textop::utf16_to_string(note.text.units()), note.text.names(),
               textop::utf16_to_string(note.told.units()), note.told.names(), note.updated_at, note.unsent,
               note.is_answered));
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
    // Programs that don't name letters only learn from this what is new here, and what was deleted.
    if (const auto known = edit_to_told(note.text, note.told).to_json())
        copy.state = json::write(*known);
    // The server only keeps short copies for people who are offline.
    constexpr std::size_t around = 1'000; // for everything else in the envelope
    const auto size = copy.text->size() + around;
    auto room = size < largest_waiting ? largest_waiting - size : 2 * copy.text->size();
    auto names = note.text.names();
    const auto deleted = note.told.letters().without(note.text.letters());
    if (deleted.ranges().size() > most_deleted + note.text.letters().ranges().size() ||
        names.size() > std::max(room, fewest_names)) {
        note.text = rewritten(note.text, deleted);
        note.told = {};
        names = note.text.names();
    }
    if (names.size() <= room) { // Otherwise, the words have to do.
        room -= names.size();
        copy.ids = {std::move(names)};
    }
    if (copy.state && copy.state->size() > room)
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

void take_copy(StoredNote& note, const Envelope& copy) {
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
        const bool differs = take_unnamed(
            merged, note.told, {units, known_before(copy, units), made_up_writer(copy.id, copy.ts)});
        // Such a program may take every answer for something new, and answer as well, for ever.
        const bool insists = differs && note.is_answered && has_words_of(units, merged.units());
        if (insists || (!differs && !note.unsent)) // the same blanks, too
            take_over(merged, units, copy.ts);
        unsent = differs && !insists;
        unsent = unsent && (note.unsent || !std::exchange(note.is_answered, true));
    }
    if (merged.units().size() > std::max({longest_together, note.text.units().size(), units.size()}))
        return;
    note.unsent = unsent;
    // Whoever hasn't heard of the latest changes doesn't insist.
    note.is_answered = note.is_answered && (!theirs || merged.units() == note.text.units());
    auto known = theirs ? *theirs : merged;
    if (!theirs) // What the user has just written is only here.
        known.erase(note.text.letters().without(note.told.letters()));
    note.text = std::move(merged);
    remember(note, known);
    note.updated_at = std::max(note.updated_at, copy.ts);
}

} // namespace velmo::notes
