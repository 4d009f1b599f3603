#include "messenger/notes/stored_note.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/json.h"
#include "core/labels.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/records/conversations.h"

#include <fmt/format.h>

#include <ranges>

namespace velmo::notes {
namespace {

/// Marks copies that older programs send to somebody who has just opened the note.
constexpr std::int64_t time_for_newcomers = 1;

constexpr std::size_t most_told = 10;
/// Copies can't make a note longer than this together: otherwise, somebody could send one long copy after the
/// other until it fills the memory.
constexpr std::size_t longest_together = 2 * longest_on_server;

void remember(StoredNote& note, SharedText text, std::int64_t time) {
    const bool is_newest = time > note.updated_at || note.told.empty();
    note.told.insert(is_newest ? note.told.end() : std::prev(note.told.end()),
                     std::make_shared<SharedText>(std::move(text)));
    if (note.told.size() > most_told)
        note.told.erase(note.told.begin());
    note.updated_at = std::max(note.updated_at, time);
}

/// Identifies a text in copies.
std::string mark(std::u16string_view text) { return b64url(sha256(bytes_of(textop::utf16_to_string(text)))); }

/// The text that a copy without names was made from, if this PC had it too.
std::shared_ptr<const SharedText> text_before(const Envelope& copy, const StoredNote& note) {
    std::vector<std::string> marks{copy.target.value_or("")};
    // Some say how to get from their text to the one that others know.
    if (const auto value = json::parse(copy.state.value_or("")))
        if (const auto op = TextOp::from_json(*value))
            if (const auto known = op->apply(textop::string_to_utf16(*copy.text)))
                marks.push_back(mark(*known));
    auto texts = note.told;
    texts.push_back(note.shared);
    for (const auto& text : texts | std::views::reverse)
        if (text && std::ranges::find(marks, mark(text->units())) != marks.end())
            return text;
    return nullptr;
}

/// A text as it was stored, perhaps before letters had names. Then everybody has to give them the same ones.
SharedText stored_text(const std::string& text, const std::optional<std::string>& names,
                       const SharedText& before) {
    const auto units = textop::string_to_utf16(text);
    auto read = names ? SharedText::read(units, *names) : std::nullopt;
    return read ? std::move(*read) : named(units, before, names_for(text, before.units()));
}

} // namespace

sqlite::Result<StoredNote> load(sqlite::Connection& db, std::string_view conversation) {
    StoredNote note;
    SharedText last;
    for (const auto& [text, names] : TRY((db.all<std::tuple<std::string, std::optional<std::string>>>(
             "SELECT text, names FROM toldNote WHERE conv = ? ORDER BY id", conversation)))) {
        last = stored_text(text, names, last);
        note.told.push_back(std::make_shared<SharedText>(last));
    }
    const auto row =
        TRY((db.first<std::tuple<std::string, std::optional<std::string>, std::int64_t, bool, bool>>(
            "SELECT text, names, updatedAt, unsent, plain FROM sharedNote WHERE conv = ?", conversation)));
    if (!row)
        return note;
    const auto& [text, names, updated_at, unsent, is_plain] = *row;
    note.text = stored_text(text, names, last);
    note.updated_at = conversations::credible_time(updated_at);
    note.unsent = unsent;
    note.is_plain = is_plain;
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
    TRY(db.run(
        "INSERT INTO sharedNote(conv, text, names, updatedAt, unsent, plain) VALUES (?, ?, ?, ?, ?, ?) "
        "ON CONFLICT(conv) DO UPDATE SET text = excluded.text, names = excluded.names, "
        "updatedAt = excluded.updatedAt, unsent = excluded.unsent, plain = excluded.plain",
        conversation, textop::utf16_to_string(note.text.units()), note.text.names(), note.updated_at,
        note.unsent, note.is_plain));
    return {};
}

sqlite::Result<void> save_told(sqlite::Connection& db, std::string_view conversation, const ToldTexts& told) {
    TRY(db.run("DELETE FROM toldNote WHERE conv = ?", conversation));
    for (const auto& text : told)
        TRY(db.run("INSERT INTO toldNote(conv, text, names) VALUES (?, ?, ?)", conversation,
                   textop::utf16_to_string(text->units()), text->names()));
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
    copy.text = textop::utf16_to_string(note.text.units());
    if (!note.is_plain)
        copy.ids = {note.text.names()};
    else if (const auto shared = note.shared ? note.text.edit_to(*note.shared) : std::nullopt)
        copy.state = json::write(shared->to_json().value_or(json::Array()));
    copy.target = mark(note.told.empty() ? std::u16string() : note.told.back()->units());
    copy.ts = std::max(copy.ts, note.updated_at + 1);
    remember(note, note.text, copy.ts);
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
    auto theirs = copy.ids && !copy.ids->empty() && !note.is_plain
                      ? SharedText::read(units, copy.ids->front())
                      : std::nullopt;
    auto merged = note.text;
    const bool has_names = theirs && merged.merge(*theirs);
    if (!has_names) {
        const auto next = names_for(copy.id, note.text.units());
        merge_plain(merged, units, text_before(copy, note).get(), next);
        merged.refuse({{next.writer, 1}, next.count});
        theirs = named(units, merged, next);
        theirs->forget_deletions_since(merged);
    }
    const auto longest = std::max({longest_together, note.text.units().size(), units.size()});
    if (merged.units().size() > longest ||
        merged.parts() > std::max(2 * SharedText::most_parts, note.text.parts()))
        return note.text.delete_as(*theirs);

    // Everybody names the letters of such a copy. Some knew them from the server already, and one of those
    // tells the others.
    const bool needs_names =
        !has_names && !note.is_plain && (note.told.empty() || note.told.back()->units() != units);
    const bool is_news = needs_names || merged.is_more_than(note.text, *theirs);
    auto change = note.text.edit_to(merged).value_or(textop::diff(note.text.units(), merged.units()));
    note.text = std::move(merged);
    if (copy.ts == time_for_newcomers)
        return change;
    note.unsent = is_news || (note.unsent && !note.text.is_known_to(*theirs));
    remember(note, std::move(*theirs), copy.ts);
    return change;
}

} // namespace velmo::notes
