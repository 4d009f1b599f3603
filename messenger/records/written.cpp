#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/limits.h"
#include "messenger/records/message_rows.h"

#include <algorithm>

namespace velmo::messages {
namespace {

constexpr std::size_t longest_origin = 64;

sqlite::Result<bool> answers_the_user(sqlite::Connection& db, const MessageRow& message) {
    if (!message.reply_to)
        return false;
    const auto answered = TRY(MessageRow::get(db, *message.reply_to));
    return answered && answered->conv == message.conv && answered->author.empty() &&
           answered->type != MessageKind::System;
}

sqlite::Result<void> read_mentions(sqlite::Connection& db, const AccountId& own, const Envelope& envelope,
                                   MessageRow& message) {
    const auto accounts = mentions::clean(envelope.mentions.value_or(std::vector<AccountId>()));
    message.mentions = mentions::to_column(accounts);
    message.everyone = envelope.everyone.value_or(false);
    message.mentions_me =
        !message.author.empty() &&
        (message.everyone || std::ranges::count(accounts, own) > 0 || TRY(answers_the_user(db, message)));
    return {};
}

} // namespace

sqlite::Result<MessageRow> written(sqlite::Connection& db, const AccountId& own, std::string_view author,
                                   const Envelope& envelope, const std::optional<PollSpec>& poll) {
    MessageRow message;
    message.id = envelope.id;
    message.conv = *envelope.conv;
    message.author = author;
    message.type = poll ? MessageKind::Poll : traits_of(envelope.type).message.value_or(MessageKind::Text);
    if (message.type == MessageKind::File && envelope.file)
        message.file_id = envelope.file->id;
    message.text = text::clip(poll ? poll->q : envelope.text.value_or(std::string()), longest_text);
    if (envelope.reply && !text::longer_than(*envelope.reply, longest_id))
        message.reply_to = envelope.reply;
    if (envelope.fwd)
        message.fwd = text::clip(*envelope.fwd, longest_origin);
    if (conversation_kind(message.conv) == ChatKind::Group)
        TRY(read_mentions(db, own, envelope, message));
    return message;
}

} // namespace velmo::messages
