#include "core/envelope.h"
#include "core/ids.h"
#include "core/text.h"
#include "messenger/engine/typing.h"
#include "messenger/intake/access.h"
#include "messenger/intake/handlers.h"
#include "messenger/limits.h"
#include "messenger/records/conversations.h"
#include "messenger/transfers/fetching.h"
#include "messenger/transfers/saving.h"

#include <algorithm>

namespace velmo {
namespace {

sqlite::Result<bool> is_repeated_or_deleted(const Incoming& in) {
    if (TRY(MessageRow::get(in.db, in.envelope.id)))
        return true;
    const auto deleted = TRY(TombstoneRow::get(in.db, in.envelope.id));
    return deleted && deleted->author == in.sender;
}

bool is_file(const Envelope& envelope) { return envelope.type == EnvelopeType::File && envelope.file; }

/// Whether the file of a message can be stored. Its id comes from the sender, who can't take another file's
/// place.
sqlite::Result<bool> is_usable(const Incoming& in, const FileRef& file) {
    return file_rows::is_acceptable(file) && !TRY(FileRow::get(in.db, file.id));
}

/// Stores the file that a message brings, and fetches what didn't come along.
sqlite::Result<void> take_file(const Incoming& in, const MessageRow& message) {
    TRY(file_rows::store(in.db, *in.envelope.file, message.id));
    const auto file = *TRY(FileRow::get(in.db, *message.file_id));
    if (file.state == FileState::Complete) {
        if (TRY(saving::is_wanted(in.state, in.db, {file, message})))
            TRY(saving::note(in.db, file.id));
        in.after.then([id = file.id](MessengerState& state) { saving::begin(state, id); });
    } else if (TRY(fetching::is_wanted_at_once(in.db, file, in.sender))) {
        in.after.then([id = file.id](MessengerState& state) { fetching::begin(state, id); });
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

} // namespace

sqlite::Result<bool> incoming::message(const Incoming& in) {
    const auto& envelope = in.envelope;
    if (!envelope.conv || !is_usable_id(envelope.id))
        return false;
    // Before it could bring a deleted chat back.
    if (TRY(is_repeated_or_deleted(in)))
        return false;
    if (is_file(envelope) && !TRY(is_usable(in, *envelope.file)))
        return false;
    const auto conversation = TRY(open_conversation(in.db, in.own(), *envelope.conv, in.sender));
    if (!conversation)
        return false;

    const bool asks = envelope.type == EnvelopeType::Text && envelope.poll;
    const auto poll = asks ? envelope.poll->normalize() : std::nullopt;
    auto message = TRY(row_of(in, *conversation, poll));
    TRY(edits::apply_waiting(in.db, message));
    if (is_file(envelope))
        TRY(take_file(in, message));
    TRY(message.insert(in.db));
    if (poll)
        TRY(messages::store_poll(in.db, message, *poll, in.sender));
    TRY(conversations::note_arrival(in.db, message, envelope.ts));

    in.after.tell_chat_changed(message.conv);
    in.after.then([conversation = message.conv, sender = in.sender](MessengerState& state) {
        typing::clear(state, conversation, sender);
    });
    in.after.confirm({in.sender, message.conv, message.id});
    return true;
}

} // namespace velmo
