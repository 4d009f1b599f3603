#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/calls/group_calls.h"
#include "messenger/chats.h"
#include "messenger/engine/departures.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/sending.h"
#include "messenger/messages.h"
#include "messenger/records/conversations.h"
#include "messenger/records/id_list.h"
#include "messenger/records/sent_ids.h"
#include "messenger/transfers/content.h"

#include <map>
#include <set>

/// Deleting messages and chats.
namespace velmo {
namespace {

/// The other side may send a message again if it never learned that the server accepted it. In a group,
/// others may also bring back what the user wrote.
sqlite::Result<void> remember_deletion(const MessengerState& state, sqlite::Connection& db,
                                       const MessageRow& message, const std::string& sent_id) {
    if (message.author.empty() && conversation_kind(message.conv) != ChatKind::Group)
        return {};
    TombstoneRow tombstone;
    tombstone.conv = message.conv;
    tombstone.author = message.author.empty() ? state.account() : message.author;
    tombstone.id = TRY(sent_ids::mark_for(db, sent_id, tombstone.author));
    tombstone.ts = now_ms();
    return tombstone.upsert(db);
}

Result<> delete_message(MessengerState& state, const std::string& id) {
    auto conversation =
        TRY(state.store->write([&](sqlite::Connection& db) -> Result<std::optional<std::string>> {
            const auto message = TRY(MessageRow::get(db, id));
            if (!message)
                return std::nullopt;
            const auto sent_id = TRY(sent_ids::of_message(db, id));
            TRY(messages::remove(db, *message));
            TRY(remember_deletion(state, db, *message, sent_id));
            TRY(conversations::update_preview(db, message->conv));
            return message->conv;
        }));
    if (conversation) {
        state.emit(events::MessagesChanged{*conversation});
        state.emit(events::ConversationChanged{*conversation});
        content::tidy(state);
    }
    return {};
}

/// Tells the others in a conversation that the user has deleted messages there. In a group, the deletion is
/// stored so that nobody brings them back.
sqlite::Result<void> tell_deletion(MessengerState& state, sqlite::Connection& db,
                                   const std::string& conversation,
                                   const std::vector<std::string>& messages) {
    auto envelope = state.envelope(EnvelopeType::Delete);
    envelope.conv = conversation;
    envelope.ids = messages;
    if (const auto record = outgoing::sign(state, envelope)) {
        TombstoneRow tombstone;
        tombstone.conv = conversation;
        tombstone.author = state.account();
        tombstone.ts = envelope.ts;
        tombstone.keep(record);
        for (const auto& message : messages) {
            tombstone.id = message;
            TRY(tombstone.upsert(db));
        }
    }
    if (const auto row = TRY(ConversationRow::get(db, conversation)))
        TRY(queue_envelope(db, TRY(recipients(db, *row)), envelope));
    return {};
}

/// Whether others may have received a message of the user. The lock for choosing the next copy must be held.
sqlite::Result<bool> may_have_left(MessengerState& state, sqlite::Connection& db, const MessageRow& message) {
    if (message.status != MessageStatus::Queued && message.status != MessageStatus::Failed)
        return true;
    const auto copy = TRY(
        db.first<std::int64_t>("SELECT seq FROM outbox WHERE msgId = ? ORDER BY seq LIMIT 1", message.id));
    return copy && state.departures.may_have_left(message.id, *copy);
}

/// Removes from the outbox the copies of messages and everything said about them since.
sqlite::Result<void> take_out_of_outbox(sqlite::Connection& db, const std::vector<std::string>& messages) {
    const auto ids = id_list(messages);
    TRY(db.run("DELETE FROM outbox WHERE msgId IN (SELECT value FROM json_each(?))", ids));
    TRY(db.run("DELETE FROM outbox WHERE msgId IS NULL AND CAST(envelope AS TEXT) ->> 'target' IN "
               "(SELECT value FROM json_each(?))",
               ids));
    return {};
}

/// Returns the chats that changed.
Result<std::set<std::string>> take_back(MessengerState& state, sqlite::Connection& db,
                                        const std::vector<std::string>& ids) {
    std::set<std::string> conversations;
    std::vector<std::string> deleted;
    std::map<std::string, std::vector<std::string>> known_to_others; // by chat
    for (const auto& id : ids) {
        const auto message = TRY(MessageRow::get(db, id));
        if (!message || !message->author.empty())
            continue;
        if (TRY(may_have_left(state, db, *message)))
            known_to_others[message->conv].push_back(id);
        TRY(messages::remove(db, *message));
        deleted.push_back(id);
        conversations.insert(message->conv);
    }
    TRY(take_out_of_outbox(db, deleted));
    for (const auto& [conversation, messages] : known_to_others)
        for (const auto& batch : in_batches(messages))
            TRY(tell_deletion(state, db, conversation, batch));
    for (const auto& conversation : conversations)
        TRY(conversations::update_preview(db, conversation));
    return conversations;
}

Result<> delete_for_everyone(MessengerState& state, const std::vector<std::string>& ids) {
    auto choosing = state.departures.hold();
    const auto changed =
        TRY(state.store->write([&](sqlite::Connection& db) { return take_back(state, db, ids); }));
    choosing.unlock();
    for (const auto& conversation : changed)
        outgoing::announce(state, conversation);
    content::tidy(state);
    return {};
}

/// The server redelivers what it has no acknowledgement for, which can only be the newest messages. Without a
/// mark, they would bring the chat back.
sqlite::Result<void> remember_newest_deletions(sqlite::Connection& db, const std::string& conversation) {
    // Members keep passing on what was said there, and the next change to the group brings it back.
    if (conversation_kind(conversation) == ChatKind::Group)
        TRY(db.run("INSERT OR REPLACE INTO deletedGroup(conv, ts) "
                   "SELECT id, max(?, lastTs, writtenTs) FROM conversation WHERE id = ?",
                   now_ms(), conversation));
    TRY(db.run("INSERT OR IGNORE INTO tombstone(id, conv, author, ts) SELECT coalesce(sentId, id), conv, "
               "author, ? FROM message "
               "WHERE conv = ? AND author <> '' ORDER BY ts DESC, id DESC LIMIT 1000",
               now_ms(), conversation));
    return {};
}

Result<> delete_chat(MessengerState& state, const std::string& conversation) {
    calls::leave_group(state, conversation); // while the others can still be told
    TRY(state.store->write([&](sqlite::Connection& db) -> Result<> {
        TRY(remember_newest_deletions(db, conversation));
        TRY(conversations::remove(db, conversation));
        TRY(db.run("DELETE FROM profilePhoto WHERE account = ?", conversation)); // the photo of a group
        return {};
    }));
    state.emit(events::ConversationRemoved{conversation});
    content::tidy(state);
    return {};
}

} // namespace

Operation<> operations::delete_message(Messenger& messenger, std::string message) {
    return in_turn(messenger.state(), velmo::delete_message, std::move(message));
}
Operation<> operations::delete_for_everyone(Messenger& messenger, std::vector<std::string> messages) {
    return in_turn(messenger.state(), velmo::delete_for_everyone, std::move(messages));
}
Operation<> operations::delete_chat(Messenger& messenger, std::string conversation) {
    return in_turn(messenger.state(), velmo::delete_chat, std::move(conversation));
}

} // namespace velmo
