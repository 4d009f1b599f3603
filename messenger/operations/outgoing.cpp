#include "messenger/operations/outgoing.h"

#include "core/base64url.h"
#include "core/group_record.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/sending.h"
#include "messenger/engine/settings.h"
#include "messenger/engine/state.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"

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
    envelope.conv_kind = chat.kind.text();
    if (chat.kind == ChatKind::Group)
        envelope.name = text::clip(settings::text(db, "name"), longest_name);
    const auto record = sign(state, envelope);
    const auto others = TRY(recipients(db, chat));

    auto message = row_of(envelope, type);
    message.status = others.empty() ? MessageStatus::Sent : MessageStatus::Queued;
    message.expires_at = conversations::expiry(chat, now_ms());
    message.keep(record);
    TRY(message.insert(db));
    if (envelope.poll)
        TRY(messages::store_poll(db, message, *envelope.poll, state.account()));
    TRY(db.run("UPDATE conversation SET lastTs = max(lastTs, ?) WHERE id = ?", message.ts, chat.id));
    TRY(conversations::update_preview(db, chat.id));
    TRY(queue_envelope(db, others, envelope, message.id));
    return {};
}

void announce(MessengerState& state, const std::string& conversation) {
    state.emit(events::MessagesChanged{conversation});
    state.emit(events::ConversationChanged{conversation});
    state.wake_outbox();
}

} // namespace velmo::outgoing
