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
/// "eph", "sync" or "call".
void send_now(MessengerState& state, std::string_view to, const Envelope& envelope,
              std::string_view kind = "eph");
/// As send_now, but gives the server time to answer: for many in a row, so that they don't keep the link
/// busy.
awaitable<void> send_and_wait(std::shared_ptr<MessengerState> state, AccountId to, Envelope envelope);

/// Queues an envelope inside the caller's write transaction, one copy for each recipient. With a message it
/// is a copy of that message, whose state follows what becomes of the copies. After the commit:
/// wake_outbox().
sqlite::Result<void> queue_envelope(sqlite::Connection& db, const std::vector<AccountId>& recipients,
                                    const Envelope& envelope, const std::optional<std::string>& message = {});

/// Lists of message ids as large as one envelope may carry: receivers pass over the rest.
std::vector<std::vector<std::string>> in_batches(const std::vector<std::string>& messages);

/// Who gets what is sent to a conversation. Nobody in a group that the user left or hasn't joined.
sqlite::Result<std::vector<AccountId>> recipients(sqlite::Connection& db,
                                                  const ConversationRow& conversation);

/// The key to seal to: that of a contact who isn't blocked, or of a member of one of the user's groups.
sqlite::Result<std::optional<Bytes>> identity_key(sqlite::Connection& db, std::string_view account);
/// The key that a group knows for an account.
sqlite::Result<std::optional<Bytes>> member_identity_key(sqlite::Connection& db, std::string_view account);

} // namespace velmo
