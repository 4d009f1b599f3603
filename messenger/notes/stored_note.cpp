#include "messenger/notes/stored_note.h"

#include "core/base64url.h"
#include "core/hash.h"
#include "core/json.h"
#include "core/labels.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/limits.h"
#include "messenger/notes/changed_lines.h"
#include "messenger/notes/unnamed_text.h"
#include "messenger/records/conversations.h"

#include <fmt/format.h>

#include <bit>

namespace velmo::notes {
namespace {

/// Marks copies that older programs send to somebody who has just opened the note.
constexpr std::int64_t time_for_newcomers = 1;

/// How much deleted text a copy may contain, in bytes.
constexpr std::size_t longest_memory = 60'000;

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

/// Names letters that have none. Everybody who has the same thing before them names them alike.
std::uint64_t writer_for(std::string_view text) {
    ByteArray<8> first;
    std::ranges::copy_n(sha256(bytes_of(text)).begin(), first.size(), first.begin());
    return (std::bit_cast<std::uint64_t>(first) | LetterName::made_up) & ~LetterName::places;
}

/// A text as it was stored. Before letters had names, only the texts themselves were stored, each of which
/// was made from the one before.
SharedText stored_text(const std::string& text, const std::optional<std::string>& names,
                       const SharedText& before) {
    const auto units = textop::string_to_utf16(text);
    if (auto read = names ? SharedText::read(units, *names) : std::nullopt)
        return std::move(*read);
    auto named = before;
    LetterName next{writer_for(textop::utf16_to_string(before.units()) + '\0' + text), 1};
    named.edit(changed_lines(before.units(), units), next);
    return named;
}

/// Merges a text whose names can't be true beside those of this one: somebody has used names twice, or made
/// them up. Everybody goes on with the same one of both texts, and only adds the lines of the other one.
bool settle(SharedText& mine, const SharedText& theirs) {
    const auto order = [](const SharedText& text) {
        return sha256(bytes_of(textop::utf16_to_string(text.units()) + '\0' + text.names()));
    };
    auto both = theirs, here = mine;
    drop_twins(both, here);
    if (both.merge(here)) { // only the other way round
        mine = std::move(both);
        return true;
    }
    if (order(theirs) < order(mine))
        return true;
    const auto text = std::exchange(mine, theirs);
    LetterName next{writer_for(theirs.names() + '\0' + textop::utf16_to_string(text.units())), 1};
    while (!mine.is_unused(next))
        next.writer = (next.writer + LetterName::places + 1) | LetterName::made_up;
    return mine.edit(added_lines(theirs.units(), text.units()), next);
}

/// The texts that others had, oldest first.
ToldTexts known_to_others(const StoredNote& note) {
    auto texts = note.told;
    if (note.shared)
        texts.push_back(note.shared);
    return texts;
}

/// How to get from a copy's text to the one that others knew before. Its writer says so, or at least which
/// text that was.
std::optional<TextOp> known_before(const Envelope& copy, std::u16string_view text, const StoredNote& note) {
    const auto value = json::parse(copy.state.value_or(""));
    if (auto known = value ? TextOp::from_json(*value) : std::nullopt;
        known && known->base_len() == text.size() && known->target_len() <= text.size() + longest_memory)
        return known;
    for (const auto& before : known_to_others(note))
        if (copy.target == mark(before->units()))
            return changed_lines(text, before->units());
    return std::nullopt;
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
    const auto row = TRY((db.first<std::tuple<std::string, std::optional<std::string>, std::int64_t, bool>>(
        "SELECT text, names, updatedAt, unsent FROM sharedNote WHERE conv = ?", conversation)));
    if (!row)
        return note;
    const auto& [text, names, updated_at, unsent] = *row;
    note.text = stored_text(text, names, last);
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
    TRY(db.run("INSERT INTO sharedNote(conv, text, names, updatedAt, unsent) VALUES (?, ?, ?, ?, ?) "
               "ON CONFLICT(conv) DO UPDATE SET text = excluded.text, names = excluded.names, "
               "updatedAt = excluded.updatedAt, unsent = excluded.unsent",
               conversation, textop::utf16_to_string(note.text.units()), note.text.names(), note.updated_at,
               note.unsent));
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
    copy.ids = {note.text.names()};
    // Programs that don't name letters only learn from this what is new here, and what was deleted.
    if (const auto op = edit_to_known(note.text, known_to_others(note)))
        if (const auto value = op->to_json())
            copy.state = json::write(*value);
    // The server only keeps short copies for people who are offline.
    constexpr std::size_t around = 1'000; // for everything else in the envelope
    const auto size = copy.text->size() + copy.ids->front().size() + around;
    if (copy.state && copy.state->size() > (size > largest_waiting ? longest_memory : largest_waiting - size))
        copy.state.reset();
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
    const auto known = known_before(copy, units, note);
    auto theirs = copy.ids && !copy.ids->empty() ? SharedText::read(units, copy.ids->front()) : std::nullopt;
    auto merged = note.text;
    const auto sent = theirs;
    if (theirs && (units != merged.units() || theirs->names() != merged.names()))
        drop_twins(merged, *theirs);
    const bool fits = theirs && merged.merge(*theirs);
    if (sent && !fits) {
        merged = note.text;
        theirs = sent;
    }
    const bool has_names = fits || (theirs && settle(merged, *theirs));
    if (!has_names) {
        merged = note.text;
        take_unnamed(merged, known_to_others(note), units, known, writer_for(copy.id));
        theirs = merged;
    }
    const auto longest = std::max({longest_together, note.text.units().size(), units.size()});
    if (merged.units().size() > longest ||
        merged.parts() > std::max(SharedText::most_parts, note.text.parts()) ||
        (merged.has_too_long_names() && !note.text.has_too_long_names()))
        return note.text.delete_as(*theirs);

    const bool is_news = merged.has_made_up_for(*theirs) || merged.is_more_than(note.text, *theirs) ||
                         (!fits && !reads_like(merged.units(), units));
    auto change = fits ? note.text.edit_to(merged) : std::nullopt;
    if (!change)
        change = textop::diff(note.text.units(), merged.units());
    note.text = std::move(merged);
    if (copy.ts == time_for_newcomers)
        return *change;
    note.unsent = is_news || (note.unsent && !note.text.is_known_to(*theirs));
    remember(note, std::move(*theirs), copy.ts);
    return *change;
}

} // namespace velmo::notes
