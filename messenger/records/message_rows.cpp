/*
 * Deletes a message together with the rows that depend on it, and stores polls in a way that keeps
 * an early closing. Both take several statements that belong together, so an error halfway must
 * undo the caller's transaction.
 */
#include "messenger/records/message_rows.h"

#include "core/ids.h"
#include "core/json.h"
#include "messenger/records/file_rows.h"

namespace velmo::messages {

sqlite::Result<void> remove(sqlite::Connection& db, const MessageRow& message) {
    if (message.file_id)
        TRY(file_rows::remove(db, *message.file_id));
    TRY(db.run("DELETE FROM reaction WHERE msg = ?", message.id));
    TRY(db.run("DELETE FROM messageEdit WHERE msg = ?", message.id));
    // Copies that aren't parked stay in the outbox, so they can still be sent after the message is
    // gone.
    TRY(db.run("DELETE FROM outbox WHERE msgId = ? AND parked = 1", message.id));
    if (message.type == MessageKind::Poll) {
        TRY(db.run("DELETE FROM poll WHERE msg = ?", message.id));
        TRY(db.run("DELETE FROM pollVote WHERE msg = ?", message.id));
    }
    TRY(db.run("DELETE FROM message WHERE id = ?", message.id));
    // The count goes down just for messages by others that are still marked as received, and never
    // below zero.
    if (message.status == MessageStatus::Received && !message.author.empty())
        TRY(db.run("UPDATE conversation SET unread = max(unread - 1, 0) WHERE id = ?", message.conv));
    return {};
}

sqlite::Result<void> store_poll(sqlite::Connection& db, const MessageRow& message, const PollSpec& poll,
                                std::string_view author) {
    PollRow row;
    row.msg = message.id;
    row.conv = message.conv;
    row.options = json::write(json::Array(poll.opts.begin(), poll.opts.end()));
    row.multi = poll.multi.value_or(false);

    // A closing can be stored before its poll. It is carried over if it names the same chat and
    // its key belongs to the author; otherwise the upsert replaces it with an open poll.
    auto early = TRY(PollRow::get(db, message.id));
    if (early && early->conv == message.conv && early->close_spk &&
        account_id_of_bytes(*early->close_spk) == author) {
        row.closed_at = early->closed_at;
        row.close_id = std::move(early->close_id);
        row.close_rec = std::move(early->close_rec);
        row.close_sig = std::move(early->close_sig);
        row.close_spk = std::move(early->close_spk);
    }
    return row.upsert(db);
}

} // namespace velmo::messages
