#include "messenger/notes.h"

#include "core/text_op.h"
#include "messenger/intake/handlers.h"
#include "messenger/notes/copies.h"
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

} // namespace

/// The complete text of a chat's note, as its sender left it. It is stored separately at first, because
/// merging takes too long for a transaction.
sqlite::Result<bool> note(const Incoming& in) {
    const auto& [conversation, copy] = std::tie(in.envelope.conv, in.envelope.text);
    if (!conversation || !copy || textop::string_to_utf16(*copy).size() > notes::longest_on_server)
        return false;
    const auto chat = TRY(ConversationRow::get(in.db, *conversation));
    if (!chat || !TRY(may_send_note(in, *chat)))
        return false;
    if (!conversations::has_credible_time(in.envelope))
        return false;
    TRY(notes::keep_copy(in.db, chat->id, in.sender, in.envelope));
    in.after.then([id = chat->id](MessengerState& state) { notes::take_copies_soon(state, id); });
    return false;
}

} // namespace velmo::incoming
