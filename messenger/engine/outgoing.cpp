#include "messenger/engine/outgoing.h"

#include "core/base64url.h"
#include "core/envelope.h"
#include "core/group_record.h"
#include "core/ids.h"
#include "core/sealing.h"
#include "core/text.h"
#include "messenger/engine/account_settings.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/state.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/sent_ids.h"

#include <algorithm>

namespace velmo::outgoing {
namespace {

MessageRow row_of(const Envelope& envelope, MessageKind type) {
    MessageRow message;
    message.id = envelope.id;
    message.conv = *envelope.conv;
    message.ts = envelope.ts;
    message.type = type;
    message.text = envelope.poll ? envelope.poll->q : envelope.text;
    if (envelope.file)
        message.file_id = envelope.file->id;
    message.reply_to = envelope.reply;
    message.fwd = envelope.fwd;
    message.mentions = mentions::to_column(envelope.mentions.value_or(std::vector<AccountId>()));
    message.everyone = envelope.everyone.value_or(false);
    return message;
}

/// If there is nobody to send it to, a message counts as sent.
MessageStatus status_for(const std::vector<AccountId>& others) {
    return others.empty() ? MessageStatus::Sent : MessageStatus::Queued;
}

/// Adds what an envelope carries besides its content. All other changes to it must come first.
sqlite::Result<std::optional<SignedBytes>> finish(MessengerState& state, sqlite::Connection& db,
                                                  const ConversationRow& chat, Envelope& envelope) {
    if (envelope.reply)
        envelope.reply = TRY(sent_ids::of_message(db, *envelope.reply));
    envelope.conv_kind = chat.kind.text();
    if (chat.kind == ChatKind::Group)
        envelope.name = text::clip(settings::text(db, "name"), longest_name);
    return sign(state, envelope);
}

sqlite::Result<void> insert(sqlite::Connection& db, const MessageRow& message) {
    TRY(message.insert(db));
    TRY(db.run("UPDATE conversation SET lastTs = max(lastTs, ?) WHERE id = ?", message.ts, message.conv));
    return conversations::update_preview(db, message.conv);
}

} // namespace

Result<ConversationRow> conversation(sqlite::Connection& db, std::string_view id) {
    auto row = TRY(ConversationRow::get(db, id));
    if (!row)
        return std::unexpected(MessengerError::UnknownConversation);
    if (row->left || row->invite)
        return std::unexpected(MessengerError::NotAMember);
    return std::move(*row);
}

sqlite::Result<void> add_mentions(MessengerState& state, sqlite::Connection& db, Envelope& envelope,
                                  std::vector<AccountId> mentions, bool everyone) {
    if (conversation_kind(*envelope.conv) != ChatKind::Group)
        return {};
    if (envelope.reply) {
        auto answered = TRY(MessageRow::get(db, *envelope.reply));
        if (answered && answered->conv == envelope.conv && !answered->author.empty()) {
            envelope.replies_to = answered->author;
            mentions.push_back(answered->author);
        }
    }
    if (everyone) {
        envelope.everyone = true;
        mentions = TRY(db.all<std::string>("SELECT account FROM member WHERE conv = ? AND account <> ?",
                                           envelope.conv, state.account()));
    }
    if (auto cleaned = mentions::clean(mentions); !cleaned.empty())
        envelope.mentions = std::move(cleaned);
    return {};
}

std::size_t room_for_text(const Envelope& envelope) {
    constexpr std::size_t name_and_signature = 400; // added by store() in groups
    return largest_waiting - seal_overhead - name_and_signature - envelope.to_json().size();
}

std::optional<SignedBytes> sign(const MessengerState& state, Envelope& envelope) {
    auto record = record_body(envelope, state.account());
    if (!record)
        return std::nullopt;
    const auto record_signed = record->sign(state.identity);
    const auto& [text, signature, key] = record_signed;
    envelope.sig = b64url(signature);
    envelope.spk = b64url(key);
    return SignedBytes{.rec = {text.begin(), text.end()},
                       .sig = {signature.begin(), signature.end()},
                       .spk = {key.begin(), key.end()}};
}

Result<> store(MessengerState& state, sqlite::Connection& db, Envelope envelope, MessageKind type) {
    const auto chat = TRY(conversation(db, *envelope.conv));
    envelope.ts = TRY(conversations::time_to_write(db, chat, envelope.ts));
    const auto record = TRY(finish(state, db, chat, envelope));
    const auto others = TRY(recipients(db, chat));

    auto message = row_of(envelope, type);
    message.status = status_for(others);
    message.expires_at = conversations::expiry(chat, now_ms());
    message.keep(record);
    TRY(insert(db, message));
    TRY(sent_ids::add(db, message, envelope, state.account()));
    if (envelope.poll)
        TRY(messages::store_poll(db, message, *envelope.poll, state.account()));
    TRY(queue_envelope(db, others, envelope, message.id));
    return {};
}

Result<> keep(MessengerState&, sqlite::Connection& db, const Envelope& envelope) {
    const auto chat = TRY(conversation(db, *envelope.conv));
    auto message = row_of(envelope, MessageKind::File);
    // The message goes above what the user has written since, but below everything it might reply to.
    message.ts = std::max(envelope.ts, chat.written_ts + 1);
    message.status = MessageStatus::Queued;
    message.expires_at = conversations::expiry(chat, now_ms());
    TRY(insert(db, message));
    return {};
}

Result<Sendable> compose(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                         FileRef file) {
    const auto chat = TRY(conversation(db, message.conv));
    Sendable sendable{.envelope = Envelope::make(EnvelopeType::File), .record = {}};
    auto& envelope = sendable.envelope;
    envelope.id = message.id;
    envelope.ts = message.ts;
    envelope.conv = message.conv;
    envelope.text = message.text;
    envelope.reply = message.reply_to;
    envelope.fwd = message.fwd;
    envelope.file = std::move(file);
    TRY(add_mentions(state, db, envelope, mentions::from_column(message.mentions.value_or(std::string())),
                     message.everyone));
    sendable.record = TRY(finish(state, db, chat, envelope));
    return sendable;
}

Result<> send(sqlite::Connection& db, const Sendable& message) {
    const auto& [envelope, record] = message;
    const auto others = TRY(recipients(db, TRY(conversation(db, *envelope.conv))));
    const auto part = [&](Bytes SignedBytes::* part) {
        return record ? std::optional<ByteView>((*record).*part) : std::nullopt;
    };
    TRY(db.run("UPDATE message SET status = ?, rec = ?, sig = ?, spk = ? WHERE id = ?",
               word_of(status_for(others)), part(&SignedBytes::rec), part(&SignedBytes::sig),
               part(&SignedBytes::spk), envelope.id));
    TRY(queue_envelope(db, others, envelope, envelope.id));
    return {};
}

sqlite::Result<void> send_reaction(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                                   const std::string& emoji, bool on) {
    const auto chat = TRY(ConversationRow::get(db, message.conv));
    if (!chat)
        return {};
    auto envelope = state.envelope(EnvelopeType::Reaction);
    envelope.conv = chat->id;
    envelope.target = TRY(sent_ids::of_message(db, message.id));
    envelope.account = message.author.empty() ? state.account() : message.author;
    envelope.emoji = emoji;
    envelope.on = on;
    return queue_envelope(db, TRY(recipients(db, *chat)), envelope);
}

sqlite::Result<void> follow_up(MessengerState& state, sqlite::Connection& db, const MessageRow& message) {
    for (const auto& emoji :
         TRY(db.all<std::string>("SELECT emoji FROM reaction WHERE msg = ? AND author = ''", message.id)))
        TRY(send_reaction(state, db, message, emoji, true));
    const auto chat = TRY(ConversationRow::get(db, message.conv));
    // In groups, an edit waits for its message.
    if (chat && chat->kind != ChatKind::Group && message.edited_at && message.text) {
        auto edit = Envelope::make(EnvelopeType::Edit);
        edit.ts = *message.edited_at;
        edit.conv = chat->id;
        edit.conv_kind = chat->kind.text();
        edit.target = message.id;
        edit.text = message.text;
        TRY(queue_envelope(db, TRY(recipients(db, *chat)), edit));
    }
    return {};
}

void announce(MessengerState& state, const std::string& conversation) {
    state.emit(events::MessagesChanged{conversation});
    state.emit(events::ConversationChanged{conversation});
    state.wake_outbox();
}

} // namespace velmo::outgoing
