#include "messenger/notes/stored_note.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/json.h"
#include "core/labels.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"

#include <fmt/format.h>

namespace velmo::notes {
namespace {

/// Tells older programs which text a copy was made from.
std::string mark(std::string_view text) { return b64url(sha256(bytes_of(text))); }

/// Marks copies for newcomers. It is older than any text, so older programs ignore them.
constexpr std::int64_t time_for_newcomers = 1;

/// How many deleted words are remembered, see count_deleted(). Somebody who returns after a long time may
/// bring back anything beyond that. With more, merging would take long, and in the end only compare lines.
constexpr std::size_t most_deleted = 60'000;
/// How much deleted text a copy may contain, in UTF-16 units.
constexpr std::size_t longest_memory = 60'000;
/// Copies can't make a note longer than this together: otherwise, somebody could send one long copy after the
/// other until it fills the memory.
constexpr std::size_t longest_together = 2 * longest_on_server;

std::string written(const TextOp& op) {
    const auto value = op.to_json();
    return value ? json::write(*value) : std::string();
}
TextOp read(std::string_view op) {
    const auto value = json::parse(op);
    return value ? TextOp::from_json(*value).value_or(TextOp()) : TextOp();
}

bool is_too_long(const Version& known) {
    return known.known.target_len() > known.text.size() + longest_memory;
}

/// A text that others know, with only those deletions that were made since somebody last sent a copy to
/// everybody.
Version recent(std::u16string_view text, std::string_view common) {
    return told(changed(known_version(textop::string_to_utf16(common)), text));
}

Version bounded(Version known, std::string_view common) {
    return count_deleted(known) > most_deleted ? recent(known.text, common) : std::move(known);
}

/// Writes into a copy what its writer did. The server only stores short copies for people who are offline, so
/// words that were deleted long ago are left out if the copy would be too long.
void write_copy(Envelope& copy, const Version& version, const StoredNote& note) {
    copy.text = textop::utf16_to_string(version.text);
    constexpr std::size_t around = 1'000; // for everything else in the envelope
    const auto fits = [&](const Version& said) {
        copy.state = written(said.known);
        const auto size = copy.text->size() + copy.state->size() + around;
        return size <= largest_waiting ||
               (copy.text->size() + around > largest_waiting && copy.state->size() <= longest_memory);
    };
    if (!fits(version) && !fits(changed(recent(note.known.text, note.common), note.text)))
        copy.state.reset();
}

/// The copy as a version. Older programs don't include what they deleted, only which text they had before.
Version version_of(const Envelope& copy, const StoredNote& here) {
    Version version{.text = textop::string_to_utf16(copy.text.value_or("")), .known = {}};
    if (copy.state) {
        version.known = read(*copy.state);
        if (is_too_long(version))
            version = known_version(std::move(version.text)); // no genuine copy remembers that much
        return version;
    }
    const auto text = textop::utf16_to_string(here.text);
    for (const auto& before : {text, here.common})
        if (copy.target == mark(before))
            return changed(known_version(textop::string_to_utf16(before)), version.text);
    return found(here.known, version.text);
}

StoredNote merged_with(const StoredNote& note, const Envelope& copy, const Version& theirs,
                       bool only_deletes) {
    const bool is_newest =
        !only_deletes && std::tie(copy.ts, *copy.text) > std::tie(note.updated_at, note.common);
    // The newer text determines the order of the lines.
    const auto both = [&](const Version& here) {
        if (only_deletes)
            return without_deleted(here, theirs);
        return is_newest ? merge(theirs, here) : merge(here, theirs);
    };
    const auto known = both(note.known);
    const bool is_known = note.text == note.known.text;
    StoredNote merged{.text = is_known ? known.text : both(changed(note.known, note.text)).text,
                      .known = bounded(told(known), note.common),
                      .common = is_newest ? *copy.text : note.common,
                      .updated_at = std::max(note.updated_at, copy.ts)};
    merged.unsent = merged.text != merged.known.text || textop::utf16_to_string(merged.text) != merged.common;
    return merged;
}

} // namespace

sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation) {
    StoredNote note;
    const auto row =
        TRY((db.first<std::tuple<std::string, std::string, std::string, std::string, std::int64_t, bool>>(
            "SELECT text, known, deleted, common, updatedAt, unsent FROM sharedNote WHERE conv = ?",
            conversation)));
    if (!row)
        return note;
    const auto& [text, known, deleted, common, updated_at, unsent] = *row;
    return StoredNote{.text = textop::string_to_utf16(text),
                      .known = {.text = textop::string_to_utf16(known), .known = read(deleted)},
                      .common = common,
                      .updated_at = conversations::credible_time(updated_at),
                      .unsent = unsent};
}

sqlite::Result<void> save(sqlite::Connection& db, std::string_view conversation, const StoredNote& note) {
    TRY(db.run("INSERT OR REPLACE INTO sharedNote(conv, text, known, deleted, common, updatedAt, unsent) "
               "VALUES (?, ?, ?, ?, ?, ?, ?)",
               conversation, textop::utf16_to_string(note.text), textop::utf16_to_string(note.known.text),
               written(note.known.known), note.common, note.updated_at, note.unsent));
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

Envelope publish(Envelope copy, StoredNote& note) {
    const auto version = changed(note.known, note.text);
    write_copy(copy, version, note);
    copy.target = mark(note.common);
    copy.ts = std::max(copy.ts, note.updated_at + 1);
    note.known = bounded(told(version), note.common);
    note.common = *copy.text;
    note.updated_at = copy.ts;
    note.unsent = false;
    return copy;
}

Envelope copy_for_newcomer(Envelope copy, const StoredNote& note) {
    write_copy(copy, told(changed(note.known, note.text)), note);
    copy.ts = time_for_newcomers;
    return copy;
}

sqlite::Result<bool> awaits_copy(sqlite::Connection& db, std::string_view conversation,
                                 const AccountId& recipient) {
    return db.one<bool>("SELECT EXISTS(SELECT 1 FROM outbox WHERE \"to\" = ? AND CAST(envelope AS TEXT) ->> "
                        "'type' = 'note' AND CAST(envelope AS TEXT) ->> 'conv' = ?)",
                        recipient, conversation);
}

sqlite::Result<void> queue_copy(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                const Envelope& copy) {
    for (const auto& recipient : recipients)
        TRY(db.run("DELETE FROM outbox WHERE \"to\" = ? AND CAST(envelope AS TEXT) ->> 'type' = 'note' "
                   "AND CAST(envelope AS TEXT) ->> 'conv' = ?",
                   recipient, copy.conv));
    return queue_envelope(db, recipients, copy);
}

void forget_oldest(Lesson& lesson, std::string_view common) {
    auto& known = lesson.known;
    auto& there = lesson.visit.text; // was emptied the last time, so the deletions it has are newer
    if (count_deleted(known) + count_deleted(there) <= most_deleted)
        return;
    known = recent(known.text, common);
    if (lesson.others_are_there)
        known = told(merge(there, known));
    there = known_version(there.text);
}

StoredNote with_copy(const StoredNote& note, const Envelope& copy) {
    const auto theirs = version_of(copy, note);
    // A newcomer receives all words from the server or from another copy, so any that are missing here were
    // deleted since.
    auto merged = merged_with(note, copy, theirs, copy.ts == time_for_newcomers);
    if (merged.text.size() > std::max({longest_together, note.text.size(), theirs.text.size()}))
        merged = merged_with(note, copy, theirs, true);
    return merged;
}

} // namespace velmo::notes
