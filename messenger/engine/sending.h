#pragma once
#include "core/envelope.h"
#include "core/identity.h"
#include "messenger/engine/async.h"
#include "store/rows.h"

#include <optional>
#include <string_view>
#include <vector>

/// The two ways to other people. What must arrive is queued: the outbox seals it, sends it and tries again.
/// What is worthless a moment later is sent now or never.
namespace velmo {

class MessengerState;

/// Seals an envelope and hands it to the server. Nothing is stored, and nobody learns whether it arrived. May
/// be called inside a transaction; then it knows only people whose key was committed before. The kind is
/// "eph", "sync" or "call"; extras are for the server.
void send_now(MessengerState& state, std::string_view to, const Envelope& envelope,
              std::string_view kind = "eph", const json::Object& extras = {});
/// As send_now, but gives the server time to answer: for many in a row, so that they don't keep the link
/// busy. False when nobody has got it, as far as is known.
awaitable<bool> send_and_wait(std::shared_ptr<MessengerState> state, AccountId to, Envelope envelope,
                              std::string kind = "eph");

/// Queues an envelope inside the caller's write transaction, one copy for each recipient. With a message it
/// is a copy of that message, whose state follows what becomes of the copies. After the commit:
/// wake_outbox().
sqlite::Result<void> queue_envelope(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                    const Envelope& envelope, const std::optional<std::string>& message = {});
/// For somebody who may be in none of the user's groups any more, or not yet.
sqlite::Result<void> queue_envelope(sqlite::Connection& db, const AccountId& recipient,
                                    const std::optional<Bytes>& key, const Envelope& envelope);

/// Somebody has the message: copies for others that the server refused don't make it failed any more, and
/// wait for these people.
sqlite::Result<void> release_copies(sqlite::Connection& db, std::string_view message);

/// Lists of message ids as large as one envelope may carry: receivers pass over the rest.
std::vector<std::vector<std::string>> in_batches(const std::vector<std::string>& messages);

/// Who gets what is sent to a conversation. Nobody in a group that the user left or hasn't joined.
sqlite::Result<std::vector<AccountId>> recipients(sqlite::Connection& db,
                                                  const ConversationRow& conversation);
/// The same without those whom the user has blocked, who get nothing of what is written there.
sqlite::Result<std::vector<AccountId>> readers(sqlite::Connection& db, const ConversationRow& conversation);

/// Whether somebody is one of them.
sqlite::Result<bool> is_recipient(sqlite::Connection& db, std::string_view conversation,
                                  const AccountId& account);

/// The key of somebody who is no contact, as the group says that an envelope is about. Without one, or when
/// it doesn't know them, any group counts that the user has joined: what a stranger's invitation says of
/// others is worth nothing elsewhere.
sqlite::Result<std::optional<Bytes>> member_identity_key(sqlite::Connection& db, std::string_view account,
                                                         const std::optional<std::string>& conversation = {});
/// The key to seal to: a contact's own, or else this one.
sqlite::Result<std::optional<Bytes>> identity_key(sqlite::Connection& db, std::string_view account,
                                                  const std::optional<std::string>& conversation = {});
/// The same for what has waited, with the key that was stored beside it. None for those whom the user has
/// blocked meanwhile.
sqlite::Result<std::optional<Bytes>> key_of_waiting(sqlite::Connection& db, std::string_view account,
                                                    const std::optional<Bytes>& stored);

} // namespace velmo
