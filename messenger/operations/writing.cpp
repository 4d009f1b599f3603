#include "messenger/operations/writing.h"

#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/sending.h"
#include "messenger/limits.h"
#include "messenger/messages.h"
#include "messenger/operations/split_text.h"

/// What the user writes: messages, their edits, and reactions.
namespace velmo {
namespace {

bool can_become(const MessageRow& message, std::string_view text) {
    return message.author.empty() && conversation_kind(message.conv) != ChatKind::Secret &&
           traits_of(message.type).is_editable && (message.type == MessageKind::File || !text.empty());
}

/// Puts the new text into copies that are still waiting: in a chat between two people, the edit of a message
/// that hasn't arrived is discarded. In groups, edits wait for their message, and the copies are signed.
sqlite::Result<void> edit_copies(sqlite::Connection& db, const std::string& message,
                                 const std::string& text) {
    static const auto copies = OutboxEntry::select_sql() + " WHERE msgId = ?";
    for (const auto& copy : TRY(db.all<OutboxEntry>(copies, message))) {
        auto envelope = Envelope::from_json(copy.envelope);
        if (!envelope || envelope->sig)
            continue;
        envelope->text = text;
        TRY(db.run("UPDATE outbox SET envelope = ? WHERE seq = ?", bytes_of(envelope->to_json()), copy.seq));
    }
    return {};
}

/// Returns the conversation if anything changed.
Result<std::optional<std::string>> edit(MessengerState& state, sqlite::Connection& db, const std::string& id,
                                        const std::string& text, const Draft& draft) {
    const auto message = TRY(MessageRow::get(db, id));
    if (!message || !can_become(*message, text))
        return std::unexpected(MessengerError::NotEditable);
    if (message->text == text)
        return std::nullopt;
    const auto conversation = TRY(outgoing::conversation(db, message->conv));

    auto envelope = state.envelope(EnvelopeType::Edit);
    // The newest edit counts, even if the clock was set back.
    if (message->edited_at >= envelope.ts)
        envelope.ts = state.timestamp(*message->edited_at + 1);
    envelope.conv = conversation.id;
    envelope.conv_kind = conversation.kind.text();
    envelope.target = id;
    envelope.text = text;
    TRY(outgoing::add_mentions(state, db, envelope, draft.mentions, draft.everyone));
    auto record = outgoing::sign(state, envelope);

    const bool applied =
        TRY(edits::apply(db, {.id = envelope.id,
                              .ts = envelope.ts,
                              .message = id,
                              .conversation = conversation.id,
                              .author = message->author,
                              .sender = state.account(),
                              .text = text,
                              .mentions = envelope.mentions.value_or(std::vector<AccountId>()),
                              .everyone = envelope.everyone.value_or(false),
                              .record = std::move(record)}));
    if (!applied)
        return std::unexpected(MessengerError::NotEditable);
    TRY(edit_copies(db, id, text));
    TRY(queue_envelope(db, TRY(recipients(db, conversation)), envelope));
    return conversation.id;
}

Result<> edit_message(MessengerState& state, const std::string& id, const Draft& draft) {
    const auto text = text::clip(text::trim(draft.text), longest_text);
    auto conversation =
        TRY(state.store->write([&](sqlite::Connection& db) { return edit(state, db, id, text, draft); }));
    if (conversation)
        outgoing::announce(state, *conversation);
    return {};
}

Result<> react(MessengerState& state, const std::string& id, const std::string& emoji, bool on) {
    if (emoji.empty() || text::longer_than(emoji, longest_reaction))
        return std::unexpected(MessengerError::Empty);
    auto conversation = TRY(state.store->write([&](sqlite::Connection& db) -> Result<std::string> {
        const auto message = TRY(MessageRow::get(db, id));
        if (!message)
            return std::unexpected(MessengerError::UnknownMessage);
        TRY(db.run(on ? "INSERT OR IGNORE INTO reaction(msg, author, emoji) VALUES (?, '', ?)"
                      : "DELETE FROM reaction WHERE msg = ? AND author = '' AND emoji = ?",
                   id, emoji));
        TRY(outgoing::send_reaction(state, db, *message, emoji, on));
        return message->conv;
    }));
    state.emit(events::MessagesChanged{conversation});
    state.wake_outbox();
    return {};
}

/// Returns the conversation if there is anything to send.
Result<std::optional<std::string>> retry(MessengerState& state, sqlite::Connection& db,
                                         const std::string& id) {
    const auto message = TRY(MessageRow::get(db, id));
    if (!message)
        return std::unexpected(MessengerError::UnknownMessage);
    if (message->status != MessageStatus::Failed)
        return std::nullopt;
    if (TRY(db.run("UPDATE outbox SET parked = 0, attempts = 0 WHERE msgId = ? AND parked = 1", id)) == 0)
        return std::unexpected(MessengerError::NotHere);
    TRY(db.run("UPDATE message SET status = 'queued', error = NULL WHERE id = ?", id));
    TRY(outgoing::follow_up(state, db, *message));
    return message->conv;
}

Result<> retry_message(MessengerState& state, const std::string& id) {
    auto conversation = TRY(state.store->write([&](sqlite::Connection& db) { return retry(state, db, id); }));
    if (conversation) {
        state.emit(events::MessagesChanged{*conversation});
        state.wake_outbox();
    }
    return {};
}

} // namespace

Result<std::string> send_text(MessengerState& state, const std::string& conversation, const Draft& draft) {
    if (text::trim(draft.text).empty())
        return std::unexpected(MessengerError::Empty);
    auto first = TRY(state.store->write([&](sqlite::Connection& db) -> Result<std::string> {
        auto envelope = state.envelope(EnvelopeType::Text);
        envelope.conv = conversation;
        envelope.reply = draft.reply;
        TRY(outgoing::add_mentions(state, db, envelope, draft.mentions, draft.everyone));
        auto first = envelope.id;
        for (auto part : split_text(draft.text, longest_message, outgoing::room_for_text(envelope))) {
            envelope.text = part;
            TRY(outgoing::store(state, db, std::move(envelope), MessageKind::Text));
            envelope = state.envelope(EnvelopeType::Text);
            envelope.conv = conversation;
        }
        return first;
    }));
    outgoing::announce(state, conversation);
    return first;
}

Operation<std::string> operations::send_text(Messenger& messenger, std::string conversation, Draft draft) {
    return in_turn(messenger.state(), velmo::send_text, std::move(conversation), std::move(draft));
}
Operation<> operations::edit_message(Messenger& messenger, std::string message, Draft draft) {
    return in_turn(messenger.state(), velmo::edit_message, std::move(message), std::move(draft));
}
Operation<> operations::react(Messenger& messenger, std::string message, std::string emoji, bool on) {
    return in_turn(messenger.state(), velmo::react, std::move(message), std::move(emoji), on);
}
Operation<> operations::retry_message(Messenger& messenger, std::string message) {
    return in_turn(messenger.state(), velmo::retry_message, std::move(message));
}

} // namespace velmo
