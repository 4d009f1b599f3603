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

/// By this older programs know what a copy was made of.
std::string mark(std::string_view text) { return b64url(sha256(bytes_of(text))); }

/// Tells copies for newcomers from all others. Older than any text, so older programs pass over them.
constexpr std::int64_t time_for_newcomers = 1;

/// So much of what was deleted is remembered. Whoever has been away for long brings back the rest.
constexpr std::size_t longest_memory = 60'000;

std::string written(const TextOp& op) {
    const auto value = op.to_json();
    return value ? json::write(*value) : std::string();
}
TextOp read(std::string_view op) {
    const auto value = json::parse(op);
    return value ? TextOp::from_json(*value).value_or(TextOp()) : TextOp();
}

/// A copy, and with it what its writer did. The server keeps only short ones for people who are offline: what
/// was deleted long ago is left out where it would make one too long.
Envelope copy_of(MessengerState& state, std::string_view conversation, Version& version,
                 const std::u16string& known) {
    auto copy = state.envelope(EnvelopeType::Note);
    copy.conv = conversation;
    copy.text = textop::utf16_to_string(version.text);
    constexpr std::size_t around = 1'000; // what else is in an envelope
    const auto fits = [&] {
        copy.state = written(version.known);
        const auto size = copy.text->size() + copy.state->size() + around;
        return size <= largest_waiting ||
               (copy.text->size() + around > largest_waiting && copy.state->size() <= longest_memory);
    };
    if (!fits()) {
        version = changed(known_version(known), version.text);
        if (!fits())
            copy.state.reset();
    }
    return copy;
}

/// What its writer says that they did. Older programs only say which text they had before.
Version version_of(const Envelope& copy, const StoredNote& here) {
    Version version{.text = textop::string_to_utf16(copy.text.value_or("")), .known = {}};
    if (copy.state) {
        version.known = read(*copy.state);
        if (version.known.target_len() > version.text.size() + longest_memory)
            version = known_version(std::move(version.text)); // No honest copy says as much.
        return version;
    }
    const auto text = textop::utf16_to_string(here.text);
    for (const auto& before : {text, here.common})
        if (copy.target == mark(before))
            return changed(known_version(textop::string_to_utf16(before)), version.text);
    return found(here.known, version.text);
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

Envelope publish(MessengerState& state, std::string_view conversation, StoredNote& note) {
    auto version = changed(note.known, note.text);
    auto copy = copy_of(state, conversation, version, note.known.text);
    copy.target = mark(note.common);
    copy.ts = std::max(copy.ts, note.updated_at + 1);
    note.known = told(version);
    note.common = *copy.text;
    note.updated_at = copy.ts;
    note.unsent = false;
    return copy;
}

Envelope copy_for_newcomer(MessengerState& state, std::string_view conversation, const Version& known,
                           std::u16string_view text) {
    auto version = told(changed(known, text));
    auto copy = copy_of(state, conversation, version, std::u16string(text));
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

StoredNote with_copy(const StoredNote& note, const Envelope& copy, bool connected) {
    const auto theirs = version_of(copy, note);
    // A newcomer has had all its words from the server. Those that are gone were deleted since.
    const bool only_deletes = copy.ts == time_for_newcomers && connected;
    const bool is_newest = std::tie(copy.ts, *copy.text) > std::tie(note.updated_at, note.common);
    // The newer one gives the order of the lines.
    const auto both = [&](const Version& here) {
        if (only_deletes)
            return without_deleted(here, theirs);
        return is_newest ? merge(theirs, here) : merge(here, theirs);
    };
    const auto known = both(note.known);
    const bool is_known = note.text == note.known.text;
    StoredNote merged{.text = is_known ? known.text : both(changed(note.known, note.text)).text,
                      .known = told(known),
                      .common = is_newest ? *copy.text : note.common,
                      .updated_at = std::max(note.updated_at, copy.ts)};
    if (merged.known.known.target_len() > merged.known.text.size() + longest_memory)
        merged.known = known_version(std::move(merged.known.text));
    merged.unsent = textop::utf16_to_string(merged.text) != merged.common;
    return merged;
}

} // namespace velmo::notes
