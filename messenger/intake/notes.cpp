#include "messenger/notes.h"

#include "core/ids.h"
#include "messenger/intake/handlers.h"
#include "messenger/notes/live_note.h"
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

/// What the server takes while people have the note open. Nobody writes as much, but two versions that were
/// merged may come to that.
constexpr std::size_t longest_merged = 150'000;

std::u16string merged(const notes::StoredNote& note, const Envelope& envelope) {
    const auto common = textop::string_to_utf16(note.common), text = textop::string_to_utf16(note.text),
               copy = textop::string_to_utf16(*envelope.text);
    // Its writer may have got some of the user's words, unless they say what they had.
    const bool got_none = notes::is_made_of(envelope, note.common);
    return notes::merge(got_none ? common : notes::with_arrived(common, text, copy), text, copy);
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
    if (note.updated_at >= in.envelope.ts) {
        // Their words come back with what was written here since. Closing it would send that as well, but may
        // be far away.
        if (open && note.updated_at > in.envelope.ts && note.text != *copy) {
            TRY(notes::queue_copy_for(in.state, in.db, in.sender, chat->id, note));
            in.after.wake_outbox();
        }
        return false;
    }
    const bool is_plain = note.text == note.common || notes::is_made_of(in.envelope, note.text);
    note.text = is_plain ? *copy : textop::utf16_to_string(merged(note, in.envelope));
    note.common = *copy;
    note.updated_at = in.envelope.ts;
    note.unsent = false;
    if (note.text != *copy) {
        // Newer than both, whatever the clocks say.
        note.updated_at = std::max(in.state.timestamp(now_ms()), in.envelope.ts + 1);
        TRY(notes::queue_copy(in.state, in.db, chat->id, note));
        in.after.wake_outbox();
    }
    TRY(notes::save(in.db, chat->id, note));
    if (open) // Now, so that it doesn't store a text without the copy.
        open->take_copy_soon(in.envelope, in.sender);
    return false;
}

} // namespace velmo::incoming
