#include "messenger/notes.h"

#include "core/ids.h"
#include "messenger/intake/handlers.h"
#include "messenger/notes/live_note.h"
#include "messenger/notes/live_notes.h"
#include "messenger/notes/merge.h"
#include "messenger/notes/stored_note.h"
#include "messenger/records/conversations.h"

namespace velmo::incoming {
namespace {

sqlite::Result<bool> may_send_note(const Incoming& in, const ConversationRow& chat) {
    if (chat.kind == ChatKind::Secret || chat.invite)
        return false;
    if (chat.kind == ChatKind::Group)
        return in.db.one<bool>("SELECT EXISTS(SELECT 1 FROM member WHERE conv = ? AND account = ?)", chat.id,
                               in.sender);
    return chat.peer == in.sender;
}

/// The longest text that the server accepts while people have the note open, in UTF-16 units. Nobody writes
/// that much, but merging two versions can produce it.
constexpr std::size_t longest_merged = 150'000;

/// The text that the copy was made of. None if its writer doesn't say, or it is too old or too new.
sqlite::Result<std::optional<std::string>> origin(const Incoming& in, const notes::StoredNote& note) {
    for (const auto& text : {note.text, note.common})
        if (notes::is_made_of(in.envelope, text))
            return text;
    return notes::origin(in.db, in.envelope, in.sender);
}

/// The copy with what the user wrote and nobody else has yet.
sqlite::Result<NoteMerges::Merged> joined(const Incoming& in, const notes::StoredNote& note) {
    const auto& copy = *in.envelope.text;
    auto before = TRY(origin(in, note));
    if (before == note.text)
        return NoteMerges::Merged{.text = copy, .before = textop::string_to_utf16(*before)};
    if (!before && note.text == note.common)
        return NoteMerges::Merged{.text = copy, .before = std::nullopt};
    return in.merges.of(
        {.copy = copy, .origin = std::move(before), .stored = note.text, .common = note.common});
}

} // namespace

/// The whole text of a chat's note, as somebody left it. The newer one counts, but what the user wrote and
/// nobody else has yet stays in it.
sqlite::Result<bool> note(const Incoming& in) {
    const auto& [conversation, copy] = std::tie(in.envelope.conv, in.envelope.text);
    if (!conversation || !copy || textop::string_to_utf16(*copy).size() > longest_merged)
        return false;
    const auto chat = TRY(ConversationRow::get(in.db, *conversation));
    if (!chat || !TRY(may_send_note(in, *chat)))
        return false;
    if (!conversations::has_credible_time(in.envelope))
        return false;
    auto note = TRY(notes::load(in.db, chat->id));
    const auto open = in.state.notes.of(chat->id);
    // Of two from the same moment one counts, the same for everybody. But what was written since is in
    // neither.
    const bool is_older =
        in.envelope.ts < note.updated_at ||
        (in.envelope.ts == note.updated_at && (note.unsent ? *copy == note.common : *copy <= note.text));
    // Whoever wrote an older one puts what is theirs into this one, and sends that.
    if (is_older) {
        if (notes::has_all_words(textop::string_to_utf16(note.text), textop::string_to_utf16(*copy)))
            TRY(notes::remember(in.db, chat->id, *copy, in.sender));
        return false;
    }
    auto [text, before] = TRY(joined(in, note));
    note = {.text = std::move(text), .common = *copy, .updated_at = in.envelope.ts};
    note.unsent = note.text != *copy;
    TRY(notes::remember(in.db, chat->id, *copy, in.sender));
    TRY(notes::save(in.db, chat->id, note));
    if (open) { // Now, so that it doesn't store a text without the copy.
        open->take_copy_soon(in.envelope, in.sender, before);
    } else if (note.unsent) {
        TRY(notes::publish(in.state, in.db, chat->id, note));
        in.after.wake_outbox();
    }
    return false;
}

} // namespace velmo::incoming
