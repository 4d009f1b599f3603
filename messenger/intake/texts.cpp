#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/typing.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/records/names.h"
#include "messenger/records/sent_ids.h"
#include "messenger/transfers/fetching.h"
#include "messenger/transfers/saving.h"

#include <algorithm>

namespace velmo {
namespace {

bool is_file(const Envelope& envelope) { return envelope.type == EnvelopeType::File && envelope.file; }

sqlite::Result<void> save_if_wanted(const Incoming& in, const FileRow& file, const MessageRow& message) {
    if (TRY(saving::is_wanted(in.state, in.db, {file, message})))
        TRY(saving::mark_wanted(in.db, file.id));
    in.after.then([id = file.id](MessengerState& state) { saving::begin(state, id); });
    return {};
}

/// Stores the file that comes with a message, and starts to fetch its content if it wasn't included.
sqlite::Result<void> take_file(const Incoming& in, MessageRow& message) {
    auto file = *in.envelope.file;
    file.id = TRY(sent_ids::place_for_file(in.db, file.id));
    message.file_id = file.id;
    TRY(file_rows::store(in.db, file, message.id));
    TRY(sent_ids::add_file(in.db, file.id, in.envelope.file->id));
    const auto row = *TRY(FileRow::get(in.db, file.id));
    if (row.state == FileState::Complete) {
        TRY(save_if_wanted(in, row, message));
        // A picture that the user had saved before: its sender still waits to hear that it's here.
        if (!file.inline_content) {
            TRY(fetching::queue_receipt(in.state, in.db, message, in.envelope.file->id));
            in.after.wake_outbox();
        }
    } else if (TRY(fetching::is_wanted_at_once(in.db, row, in.sender))) {
        in.after.then([id = row.id](MessengerState& state) { fetching::begin(state, id); });
    }
    return {};
}

sqlite::Result<MessageRow> row_of(const Incoming& in, const ConversationRow& conversation,
                                  const std::optional<PollSpec>& poll) {
    auto message = TRY(messages::written(in.db, in.own(), in.sender, in.envelope, poll));
    message.ts = TRY(conversations::time_of_arrival(in.db, conversation, in.sender, in.envelope.ts));
    message.status = MessageStatus::Received;
    message.expires_at = conversations::expiry(conversation, now_ms());
    message.keep(signed_record(in.envelope, in.sender));
    return message;
}

/// Members who aren't contacts tell their new name in no other way.
sqlite::Result<void> learn_name(const Incoming& in) {
    const auto& name = in.envelope.name;
    if (name && !name->empty() && TRY(names::store(in.db, in.sender, *name, in.envelope.ts)))
        in.after.tell(events::ContactsChanged{in.sender});
    return {};
}

void tell_of(const Incoming& in, const MessageRow& message) {
    in.after.tell_chat_changed(message.conv);
    in.after.confirm({in.sender, message.conv, message.id});
}

/// Whether a message that a group's history has brought can't have been read long ago: it waited on the
/// server for the user, or was written just now.
bool is_new(const Incoming& in) {
    constexpr std::int64_t on_its_way = 1000, just_now = 30'000;
    const auto now = now_ms();
    return (in.stored_at && *in.stored_at + on_its_way < now) || in.envelope.ts + just_now > now;
}

/// A message that is here already. A group's history brings everything as read; if another member was faster
/// to pass on something new, it is news all the same.
sqlite::Result<bool> take_again(const Incoming& in, const std::string& id) {
    auto message = TRY(MessageRow::get(in.db, id));
    if (!message || message->status.text() != "history" || message->conv != in.envelope.conv || !is_new(in))
        return false;
    message->status = MessageStatus::Received;
    TRY(message->upsert(in.db));
    TRY(conversations::mark_arrived(in.db, *message, in.envelope.ts));
    if (const auto file = TRY(FileRow::get(in.db, message->file_id.value_or("")));
        file && file->state == FileState::Complete)
        TRY(save_if_wanted(in, *file, *message));
    tell_of(in, *message);
    return true;
}

} // namespace

sqlite::Result<bool> incoming::message(const Incoming& in) {
    const auto& envelope = in.envelope;
    if (!envelope.conv || !is_usable_id(envelope.id))
        return false;
    // Checked first, because the message could otherwise bring back a deleted chat.
    if (const auto known = TRY(sent_ids::find_message(in.db, envelope.id, in.sender)))
        return take_again(in, *known);
    if (TRY(sent_ids::is_deleted(in.db, envelope.id, in.sender)))
        return false;
    if (is_file(envelope) && !file_rows::is_acceptable(*envelope.file))
        return false;
    const auto conversation = TRY(open_conversation(in.db, in.own(), *envelope.conv, in.sender));
    if (!conversation)
        return false;

    const bool asks = envelope.type == EnvelopeType::Text && envelope.poll;
    const auto poll = asks ? envelope.poll->normalize() : std::nullopt;
    auto message = TRY(row_of(in, *conversation, poll));
    TRY(sent_ids::find_place(in.db, message));
    TRY(edits::apply_waiting(in.db, message));
    if (is_file(envelope))
        TRY(take_file(in, message));
    TRY(message.insert(in.db));
    TRY(sent_ids::add(in.db, message, envelope, in.sender));
    if (poll)
        TRY(messages::store_poll(in.db, message, *poll, in.sender));
    TRY(conversations::mark_arrived(in.db, message, envelope.ts));
    TRY(learn_name(in));

    tell_of(in, message);
    in.after.then([conversation = message.conv, sender = in.sender](MessengerState& state) {
        typing::clear(state, conversation, sender);
    });
    return true;
}

} // namespace velmo
