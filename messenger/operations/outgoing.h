#pragma once
#include "core/envelope.h"
#include "messenger/error.h"
#include "messenger/records/messages.h"

/// What the user writes, on its way to the others. Everything but announce() runs in the caller's write
/// transaction.
namespace velmo {

class MessengerState;

namespace outgoing {

/// A conversation that the user may write to.
Result<ConversationRow> conversation(sqlite::Connection& db, std::string_view id);

/// Notes whom a group message or its edit concerns: those who are mentioned, and whoever is answered. Direct
/// chats have no mentions.
sqlite::Result<void> add_mentions(MessengerState& state, sqlite::Connection& db, Envelope& envelope,
                                  std::vector<AccountId> mentions, bool everyone);

/// How much text still fits into an envelope, as JSON writes it.
std::size_t room_for_text(const Envelope& envelope);

/// Signs what is written in a group, which members pass on to each other. Comes after every other change of
/// the envelope. None in chats of two.
std::optional<SignedBytes> sign(const MessengerState& state, Envelope& envelope);

/// Stores a message (Text or Poll), and queues it for everybody in its conversation.
Result<> store(MessengerState& state, sqlite::Connection& db, Envelope envelope, MessageKind type);

/// Stores a message whose file isn't ready to go. Its row is there before.
Result<> keep(MessengerState& state, sqlite::Connection& db, const Envelope& envelope);
/// The envelope of such a message as it goes to everybody in its conversation.
struct Sendable {
    Envelope envelope;
    std::optional<SignedBytes> record;
};
Result<Sendable> compose(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                         FileRef file);
/// Queues it.
Result<> send(sqlite::Connection& db, const Sendable& message);

/// Queues a reaction of the user to a message, or that they take it back.
sqlite::Result<void> send_reaction(MessengerState& state, sqlite::Connection& db, const MessageRow& message,
                                   const std::string& emoji, bool on);
/// For an own message that goes out only now. Queues once more what went ahead of it and found nothing there:
/// the user's reactions, and that it was edited.
sqlite::Result<void> follow_up(MessengerState& state, sqlite::Connection& db, const MessageRow& message);

/// After the commit: tells the window that the newest messages of a conversation changed, and lets what was
/// queued go.
void announce(MessengerState& state, const std::string& conversation);

} // namespace outgoing
} // namespace velmo
