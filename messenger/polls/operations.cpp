#include "core/envelope.h"
#include "core/ids.h"
#include "messenger/engine/operate.h"
#include "messenger/engine/outgoing.h"
#include "messenger/engine/sending.h"
#include "messenger/polls.h"
#include "messenger/polls/votes.h"
#include "messenger/records/sent_ids.h"

#include <fmt/ranges.h>

#include <algorithm>

/// How the user creates polls and votes.
namespace velmo {
namespace {

/// The text for programs that can't show a poll.
std::string plain_text(const PollSpec& poll) {
    return fmt::format("📊 {}\n• {}", poll.q, fmt::join(poll.opts, "\n• "));
}

Result<std::string> create_poll(MessengerState& state, const std::string& conversation,
                                const PollDraft& draft) {
    const auto poll = PollSpec{.q = draft.question,
                               .opts = draft.options,
                               .multi = draft.multi ? std::optional(true) : std::nullopt}
                          .normalize();
    if (!poll)
        return std::unexpected(MessengerError::NotAPoll);
    auto envelope = state.envelope(EnvelopeType::Text);
    auto id = envelope.id;
    envelope.conv = conversation;
    envelope.text = plain_text(*poll);
    envelope.poll = poll;
    TRY(state.store->write([&](sqlite::Connection& db) {
        return outgoing::store(state, db, std::move(envelope), MessageKind::Poll);
    }));
    outgoing::announce(state, conversation);
    return id;
}

struct StoredPoll {
    MessageRow message;
    PollRow row;
};
Result<StoredPoll> find_poll(sqlite::Connection& db, const std::string& id) {
    auto message = TRY(MessageRow::get(db, id));
    auto row = TRY(PollRow::get(db, id));
    if (!message || message->type != MessageKind::Poll || !row)
        return std::unexpected(MessengerError::UnknownMessage);
    return StoredPoll{std::move(*message), std::move(*row)};
}

/// The newest vote counts, even if the clock was set back.
sqlite::Result<std::int64_t> time_for_vote(MessengerState& state, sqlite::Connection& db,
                                           const std::string& poll, std::int64_t now) {
    const auto last =
        TRY(db.first<std::int64_t>("SELECT ts FROM pollVote WHERE msg = ? AND voter = ''", poll));
    return last >= now ? state.timestamp(*last + 1) : now;
}

Result<std::string> vote(MessengerState& state, sqlite::Connection& db, const std::string& id,
                         const std::vector<std::int64_t>& choices) {
    const auto poll = TRY(find_poll(db, id));
    if (poll.row.closed_at)
        return std::unexpected(MessengerError::NotAllowed);
    const auto conversation = TRY(outgoing::conversation(db, poll.message.conv));
    auto envelope = state.envelope(EnvelopeType::Vote);
    envelope.ts = TRY(time_for_vote(state, db, id, envelope.ts));
    envelope.conv = conversation.id;
    envelope.target = TRY(sent_ids::of_message(db, id));
    envelope.account = poll.message.author.empty() ? state.account() : poll.message.author;
    envelope.choices =
        PollSpec{.q = {}, .opts = polls::options_of(poll.row), .multi = poll.row.multi}.clean_choices(
            choices);
    TRY(polls::vote(db, {.id = envelope.id,
                         .ts = envelope.ts,
                         .poll = id,
                         .conversation = conversation.id,
                         .voter = {},
                         .choices = *envelope.choices,
                         .record = outgoing::sign(state, envelope)}));
    TRY(queue_envelope(db, TRY(recipients(db, conversation)), envelope));
    return conversation.id;
}

Result<std::string> end_poll(MessengerState& state, sqlite::Connection& db, const std::string& id) {
    const auto message = TRY(MessageRow::get(db, id));
    if (!message || message->type != MessageKind::Poll || !message->author.empty())
        return std::unexpected(MessengerError::NotAllowed);
    const auto poll = TRY(find_poll(db, id));
    if (poll.row.closed_at)
        return message->conv;
    const auto conversation = TRY(ConversationRow::get(db, message->conv));
    if (!conversation)
        return std::unexpected(MessengerError::UnknownConversation);
    auto envelope = state.envelope(EnvelopeType::PollEnd);
    envelope.conv = conversation->id;
    envelope.target = id;
    TRY(polls::end(db, {.id = envelope.id,
                        .ts = envelope.ts,
                        .poll = id,
                        .conversation = conversation->id,
                        .author = {},
                        .record = outgoing::sign(state, envelope)}));
    TRY(queue_envelope(db, TRY(recipients(db, *conversation)), envelope));
    return conversation->id;
}

/// Changes one poll; the body returns its conversation.
template <class Body> Result<> change(MessengerState& state, Body body) {
    const auto conversation = TRY(state.store->write(std::move(body)));
    state.emit(events::MessagesChanged{conversation});
    state.wake_outbox();
    return {};
}

} // namespace

Operation<std::string> operations::create_poll(Messenger& messenger, std::string conversation,
                                               PollDraft poll) {
    return in_turn(messenger.state(), velmo::create_poll, std::move(conversation), std::move(poll));
}

Operation<> operations::vote(Messenger& messenger, std::string message, std::vector<std::int64_t> choices) {
    auto run = [](MessengerState& state, const std::string& id, const std::vector<std::int64_t>& chosen) {
        return change(state, [&](sqlite::Connection& db) { return velmo::vote(state, db, id, chosen); });
    };
    return in_turn(messenger.state(), run, std::move(message), std::move(choices));
}

Operation<> operations::end_poll(Messenger& messenger, std::string message) {
    auto run = [](MessengerState& state, const std::string& id) {
        return change(state, [&](sqlite::Connection& db) { return velmo::end_poll(state, db, id); });
    };
    return in_turn(messenger.state(), run, std::move(message));
}

} // namespace velmo
