#pragma once
#include "core/envelope.h"
#include "messenger/error.h"
#include "messenger/records/message_rows.h"

/// What the user writes, on its way to others. All functions except announce() run in the caller's write
/// transaction.
namespace velmo {

class MessengerState;

namespace outgoing {

/// A conversation that the user may write to.
Result<ConversationRow> conversation(sqlite::Connection& db, std::string_view id);

/// Notes whom a group message or its edit concerns: people who are mentioned, and the author of the message
/// it replies to. Direct chats have no mentions.
sqlite::Result<void> add_mentions(MessengerState& state, sqlite::Connection& db, Envelope& envelope,
                                  std::vector<AccountId> mentions, bool everyone);

/// How much more text fits into an envelope, measured as JSON.
std::size_t room_for_text(const Envelope& envelope);

/// Signs a group message, so that members can pass it on to each other. Must come after every other change to
/// the envelope. Returns nothing in chats between two people.
std::optional<SignedBytes> sign(const MessengerState& state, Envelope& envelope);

/// Stores a message (Text or Poll) and queues it for everybody in its conversation.
Result<> store(MessengerState& state, sqlite::Connection& db, Envelope envelope, MessageKind type);

/// Stores a message whose file isn't ready to be sent. Its row must exist already.
Result<> keep(MessengerState& state, sqlite::Connection& db, const Envelope& envelope);
/// The envelope of such a message, ready to be sent to everybody in its conversation.
struct Sendable {
    Envelope envelope;
    std::optional<SignedBytes> record;
};
Result<Sendable> compose(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                         FileRef file);
/// Queues the envelope.
Result<> send(sqlite::Connection& db, const Sendable& message);

/// Queues a reaction of the user to a message, or that they take it back.
sqlite::Result<void> send_reaction(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                                   const std::string& emoji, bool on);
/// For one of the user's messages that is only now being sent. Queues again what was sent before it and was
/// ignored, because the message wasn't there yet: the user's reactions, and edits.
sqlite::Result<void> follow_up(MessengerState& state, sqlite::Connection& db, const MessageRow& message);

/// Call this after the commit. Tells the window that the newest messages of a conversation changed, and
/// starts sending what was queued.
void announce(MessengerState& state, const std::string& conversation);

} // namespace outgoing
} // namespace velmo
