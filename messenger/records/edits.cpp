#include "core/ids.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/message_rows.h"
#include "messenger/records/sent_ids.h"

namespace velmo::edits {
namespace {

sqlite::Result<std::optional<MessageEditRow>> newest_edit(sqlite::Connection& db, std::string_view message,
                                                          std::string_view author) {
    static const auto sql = MessageEditRow::select_sql() + " WHERE msg = ? AND author = ?";
    return db.first<MessageEditRow>(sql, message, author);
}

bool may_change(const Edit& edit, const MessageRow& message) {
    return message.conv == edit.conversation && message.author == edit.author &&
           traits_of(message.type).is_editable;
}

/// In groups, an edit also replaces the mentions.
void lay_over(MessageRow& message, MessageEditRow edit) {
    message.text = std::move(edit.text);
    message.edited_at = edit.ts;
    if (message.conv.starts_with("g:")) {
        message.mentions = std::move(edit.mentions);
        message.everyone = edit.everyone;
    }
}

MessageEditRow row_of(const Edit& edit) {
    MessageEditRow row;
    row.msg = edit.message;
    row.author = edit.author;
    row.conv = edit.conversation;
    row.ts = edit.ts;
    row.id = edit.id;
    row.text = text::clip(edit.text, longest_text);
    row.mentions = mentions::to_column(mentions::clean(edit.mentions));
    row.everyone = edit.everyone;
    row.keep(edit.record);
    return row;
}

} // namespace

sqlite::Result<bool> apply(sqlite::Connection& db, const Edit& edit) {
    if (edit.conversation.starts_with("s:") || text::longer_than(edit.message, longest_id) ||
        text::longer_than(edit.id, longest_id))
        return false;
    if (TRY(sent_ids::is_deleted(db, edit.message, edit.sender)))
        return false;
    auto message = TRY(MessageRow::get(db, edit.message));
    if (message && message->author != edit.author) // the message that this edit belongs to may still arrive
        message.reset();
    if (message ? !may_change(edit, *message) : !edit.record)
        return false;
    const auto known = TRY(newest_edit(db, edit.message, edit.author));
    if (known && std::tie(known->ts, known->id) >= std::tie(edit.ts, edit.id))
        return false;

    auto row = row_of(edit);
    if (!message) {
        const auto conversation = TRY(ConversationRow::get(db, edit.conversation));
        row.expires_at = conversation ? conversations::expiry(*conversation, now_ms()) : std::nullopt;
    }
    TRY(row.upsert(db));
    if (message) {
        lay_over(*message, std::move(row));
        TRY(message->upsert(db));
        TRY(conversations::update_preview(db, message->conv));
    }
    return true;
}

sqlite::Result<void> apply_waiting(sqlite::Connection& db, MessageRow& message) {
    if (!traits_of(message.type).is_editable)
        return {};
    auto edit = TRY(newest_edit(db, message.id, message.author));
    if (!edit || edit->conv != message.conv)
        return {};
    edit->expires_at.reset(); // from now on it is kept as long as its message
    TRY(edit->upsert(db));
    lay_over(message, std::move(*edit));
    return {};
}

} // namespace velmo::edits
